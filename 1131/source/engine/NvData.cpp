/*
 * Defines nvol1131, the one object that holds the ladder's data, programs and configuration.
 */
#include <1131/NvData.h>

NV_1131 Nvol1131 nvol1131;
