// qel_db_local: the local shell.

#include <cstdio>

int main() {
    std::puts("qel_db_local version 0.2.3-24");
}
