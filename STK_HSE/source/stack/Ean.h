// The stack object. It owns the components, starts them in their order, and frames the HSE segment
// of the persistency file. There is one, and only a restart of the module ends it.
#pragma once

#include "lan/Lre.h"
#include "smk/Smk.h"
#include "time/SntpClient.h"
#include "transport/EPAgent.h"
#include "transport/FdaAgent.h"
#include <HseNma/NmaAgent.h>

namespace hse {

class CEan {
public:
    void Run();
    bool isRunning() const { return _running; }

    Smk& smk() { return _smk; }
    CLre& lre() { return _lre; }

    // These touch the images only, so they work before the stack runs.
    static void InitConfig();
    static bool Hse_ReadSegment();
    static bool Hse_WriteSegment();

private:
    bool start();

    bool _running = false;
    EPAgent _presenceAgent;
    Smk _smk{_lre, _sntpClient};
    SntpClient _sntpClient{_smk};
    CNmaAgent _nmaAgent;
    CFdaAgent _fdaAgent;
    CLre _lre{_smk};
};

extern CEan* pEan;

/// Reads the stored configuration into the images; after a failure the caller loads the defaults.
bool Mngr_ReadSegment();
/// The file as it was at the start, for the console; empty when there was none.
Bytes mjfMirror();
void HseCopyMjfMirror();

void connectPartner();
void registerConsoleCommands();

} // namespace hse
