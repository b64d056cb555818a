// Version numbers and maker texts that the programs print.

#pragma once

#ifndef QEL_BUILD_ID
#define QEL_BUILD_ID "dev"
#endif

namespace vor::util {

inline constexpr char local_shell_version[] = "0.2.3-24@" QEL_BUILD_ID;
inline constexpr char server_version[] = "0.2.3-30@" QEL_BUILD_ID;
inline constexpr char network_shell_version[] = "0.2.3-23@" QEL_BUILD_ID;

inline constexpr char maker_banner[] = "qel, a relational SQL database";
inline constexpr char maker_team[] = "the qel team";
inline constexpr char maker_mail[] = "qel@localhost";
inline constexpr char maker_author[] = "the qel developers";

}  // namespace vor::util
