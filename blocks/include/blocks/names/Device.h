// The parameter names of the blocks that stand for the device.
// New ones are numbered from 0x1200 to 0x13FF.
#pragma once

#include <blocks/names/Common.h>

namespace blocks::names {

PARAMETER_NAME(CLR_FSTATE, 0x00B3, "2 ends the fault state; reads as 1");
PARAMETER_NAME(CONFIRM_TIME, 0x00B5,
               "1/32 ms after which an alert that no host has confirmed is sent again");
PARAMETER_NAME(CUR_EXE_TIME, 0x1200, "ms that the block's last execution took");
PARAMETER_NAME(CYCLE_SEL, 0x00BA,
               "for hosts: the ways of starting blocks in use; the block does not use it");
PARAMETER_NAME(CYCLE_TYPE, 0x00BB, "for hosts: the ways in which blocks can be started");
PARAMETER_NAME(DD_RESOURCE, 0x00BC, "for hosts: where the device description lies; none here");
PARAMETER_NAME(DD_REV, 0x00BD, "revision of the device description that fits");
PARAMETER_NAME(DEV_REV, 0x00BF, "revision of the device, by which hosts choose its description");
PARAMETER_NAME(DEV_SN, 0x1201, "serial number of the device, from the factory");
PARAMETER_NAME(EXE_TIME_TAG, 0x1202,
               "tag of the block whose execution is timed; a write begins anew");
PARAMETER_NAME(FAULT_STATE, 0x00CD, "while it is set, all output blocks are in fault state");
PARAMETER_NAME(FEATURES, 0x00CE, "what FEATURE_SEL can select");
PARAMETER_NAME(FIRMWARE_REV, 0x1203, "version of the firmware");
PARAMETER_NAME(FREE_SPACE, 0x00D9, "for hosts, % of the memory that is free; not measured here");
PARAMETER_NAME(FREE_TIME, 0x00DA,
               "for hosts, % of the processor's time that is free; not measured here");
PARAMETER_NAME(HARD_TYPES, 0x00E4, "for hosts: kinds of points that the device has; not filled in");
PARAMETER_NAME(HW_REV, 0x1204, "revision of the hardware, from the factory");
PARAMETER_NAME(INIT_PRM, 0x1205,
               "not 0: new blocks lack settings that they need, such as SHED_OPT");
PARAMETER_NAME(ITK_VER, 0x00F6, "for hosts: version of the interoperability test that applies");
PARAMETER_NAME(LIM_NOTIFY, 0x0100, "kept for hosts; the block does not use it");
PARAMETER_NAME(LINK_NUMBER, 0x1206, "kept for hosts, with nothing in it");
PARAMETER_NAME(LINK_RECOVER, 0x1207, "kept for hosts; the block does not use it");
PARAMETER_NAME(LINK_SELECTION, 0x1208, SAME_AS(LINK_RECOVER));
PARAMETER_NAME(LINK_STATUS, 0x1209, SAME_AS(LINK_NUMBER));
PARAMETER_NAME(MAIN_BOARD_SN, 0x120A, "serial number of the main board, from the factory");
PARAMETER_NAME(MAX_EXE_TIME, 0x120B, "ms that the block's longest execution took");
PARAMETER_NAME(MAX_NOTIFY, 0x010F,
               "how many alerts can be under way without a host's confirmation");
PARAMETER_NAME(MEMORY_SIZE, 0x0111, "for hosts, kB of memory for blocks; not filled in");
PARAMETER_NAME(MIN_CYCLE_T, 0x0113, "for hosts, 1/32 ms: the shortest cycle; not filled in");
PARAMETER_NAME(MIN_EXE_TIME, 0x120C, "ms that the block's shortest execution took");
PARAMETER_NAME(MIN_MCYCLE, 0x0114, "ms: the shortest macrocycle in which all blocks can run");
PARAMETER_NAME(NV_CYCLE_T, 0x011C, "for hosts, 1/32 ms: how often values are saved; not filled in");
PARAMETER_NAME(PUB_SUB_STATUS, 0x120D, SAME_AS(LINK_NUMBER));
PARAMETER_NAME(RED_PRIMARY_BAD_CONDITIONS, 0x120E,
               "sum: 256 Modbus, 16384 and 1 Ethernet, 2 serial cable, 4 partner unfit");
PARAMETER_NAME(RED_PRIMARY_IP, 0x120F, "address of the active module");
PARAMETER_NAME(RED_PRIMARY_SN, 0x1210, "serial number of the active module, its low 16 bits");
PARAMETER_NAME(RED_PRIMARY_WDG, 0x1211, "counts while the active module works, also alone");
PARAMETER_NAME(RED_RESERVED1, 0x1212, "kept for hosts; the block does not use it");
PARAMETER_NAME(RED_RESERVED2, 0x1213, SAME_AS(RED_RESERVED1));
PARAMETER_NAME(RED_SECONDARY_BAD_CONDITIONS, 0x1214, "the same of the standby module");
PARAMETER_NAME(RED_SECONDARY_IP, 0x1215, "address of the standby module");
PARAMETER_NAME(RED_SECONDARY_SN, 0x1216,
               "serial number of the standby module, its low 16 bits; 0 none");
PARAMETER_NAME(RED_SECONDARY_WDG, 0x1217,
               "counts while the standby module exchanges data with its partner");
PARAMETER_NAME(RED_SYNC_STATUS, 0x1218, "whether the two modules of the pair work together");
PARAMETER_NAME(RESTART, 0x014D,
               "defaults makes all blocks as new, and so stops them; factory deletes them");
PARAMETER_NAME(RES_STATUS, 0x014C,
               "1 blocks outlast the macrocycle, 2 a download runs, 4 processor above 80 %");
PARAMETER_NAME(SAVING_CONFIG, 0x1219, "for hosts: always 0");
PARAMETER_NAME(SET_FSTATE, 0x015C,
               "2 sets FAULT_STATE, with fault-state in FEATURE_SEL; reads as 1");
PARAMETER_NAME(SHED_RCAS, 0x0161,
               "1/32 ms after which an RCAS_IN that no host writes counts as bad; 0 never");
PARAMETER_NAME(SHED_ROUT, 0x0162,
               "1/32 ms after which a ROUT_IN that no host writes counts as bad; 0 never");
PARAMETER_NAME(SOFTWARE_NAME, 0x121A, "version of the firmware");
PARAMETER_NAME(TEST_RW, 0x0182, "a value of each type, with which hosts try reading and writing");
PARAMETER_NAME(WRITE_ALM, 0x0198, "the write lock has been taken away");
PARAMETER_NAME(WRITE_PRI, 0x019A, SAME_AS(DISC_PRI));

} // namespace blocks::names
