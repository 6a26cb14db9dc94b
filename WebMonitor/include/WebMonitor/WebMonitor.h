// The maintenance pages: a browser sees what the module is and does, and sets it up.
//
//   pages/           the site as a browser gets it, but for {{KEY}} and {{field NAME}}
//   source/server/   the thread "Web Server": HTTP and the login
//   source/site/     from a request to its answer: who may, which object, forms and their fields
//   source/monitor/  what the keys show; the restart and the FTP check
//
// That one thread does it all, one request at a time. The subsystem owns the FTP settings and the
// flag that keeps the server from starting.
#pragma once

#include <Platform/NvRam.h>

namespace web {

/// Loads the FTP settings. A cold start forgets where the power supplies are.
void WebMonInitData(StartKind start);
/// Starts the server, unless its restart page has disabled it. The login that is set by now
/// holds until the next start.
void startWebServer();

} // namespace web
