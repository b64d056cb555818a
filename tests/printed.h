// Returns what work prints. Unlike GoogleTest's capture, this leaves no file behind when the
// process is killed meanwhile.

#pragma once

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdio>
#include <string>

template <class work_fn>
std::string printed_by(const work_fn& work) {
    std::fflush(stdout);
    const int before = dup(STDOUT_FILENO), file = memfd_create("printed", MFD_CLOEXEC);
    dup2(file, STDOUT_FILENO);
    work();
    std::fflush(stdout);
    dup2(before, STDOUT_FILENO);
    std::string text(static_cast<size_t>(lseek(file, 0, SEEK_END)), '\0');
    EXPECT_EQ(pread(file, text.data(), text.size(), 0), static_cast<ssize_t>(text.size()));
    close(before);
    close(file);
    return text;
}
