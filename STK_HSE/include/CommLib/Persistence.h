// The stack's configuration lives in images in ordinary memory, and survives a restart as the file
// "PERSIST.BIN".
#pragma once

/// An image has changed; all of them will be in the file within a second. From any thread.
void SetContextChanging();
