// Reading a CSV file with eight threads, and its steps. Fields are views into one array, an empty
// one is a null view; blank records keep their place.

#pragma once

#include "adt/vector.h"
#include "adt/xstring.h"

namespace vor::util {

using data_seg = adt::string::xstring_view;
template <class T>
using da = adt::vector<T>;
using positions = adt::vector<const char*>;  // where separators begin, ascending

// The whole file goes to *buf, which the caller frees with delete[]. Fields are separated by
// commas; each record has at least as many as the first one. False, after a message, when the file
// can't be read, and for one that is empty or begins with a blank record.
bool read_csv(const adt::string::xstring& path, const adt::string::xstring& record_end, char** buf,
              u64& size, da<da<data_seg>>& rows);

// Appends the positions of the separator. The first uses eight threads, the second the caller's.
void split_point_m(const char* text, const u64& length, const char* separator,
                   const u64& separator_length, positions& out);
void split_div(const char* text, const u64& length, const char* separator,
               const u64& separator_length, positions& out);
// right directly follows left in a text. Puts the separators found in both, and across the seam, in
// front of out and empties the two lists.
void contiuous_join(const char* left, const u64& left_length, const char* right,
                    const u64& right_length, const char* separator, const u64& separator_length,
                    positions& out, positions& left_list, positions& right_list);

// The number of pieces between separators, and the pieces. There must be at least one separator; no
// piece follows one at the end of the text.
u64 pc_from_sp(const data_seg& text, const positions& separators, const u64& separator_length);
void sp2da(const char* text, const u64& length, const u64& separator_length,
           const positions& separators, da<data_seg>& pieces, const bool& unused = false);

// Cuts lines[first .. first + count) into the rows of the same index; any_of: at every byte of the
// separator.
bool split_line_partial(const da<data_seg>& lines, const u64& first, const u64& count,
                        da<da<data_seg>>& rows, const adt::string::xstring& separator,
                        const bool& any_of);

}  // namespace vor::util
