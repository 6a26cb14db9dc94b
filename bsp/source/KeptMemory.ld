/* Gathers the battery-backed variables of the whole program between two page borders, so that the
   state file can be mapped over them and touches nothing else. Added to the linker's own script.
   The names of the sections stand in KeptMemory.h; KeptMemory.cpp finds them by these symbols. */
SECTIONS
{
    .battery_backed (NOLOAD) : ALIGN(CONSTANT(MAXPAGESIZE))
    {
        kept_start = .;
        . = ALIGN(64); kept_nvram_signature = .; KEEP(*(.nvram_signature)) kept_nvram_signature_end = .;
        . = ALIGN(64); kept_boot_info = .;       KEEP(*(.boot_info))       kept_boot_info_end = .;
        . = ALIGN(64); kept_traceback = .;       KEEP(*(.traceback))       kept_traceback_end = .;
        . = ALIGN(64); kept_mjf = .;             KEEP(*(.mjf))             kept_mjf_end = .;
        . = ALIGN(64); kept_HeapX = .;           KEEP(*(.HeapX))           kept_HeapX_end = .;
        . = ALIGN(64); kept_ColdZ = .;           KEEP(*(.ColdZ))           kept_ColdZ_end = .;
        . = ALIGN(64); kept_nvol_1131 = .;       KEEP(*(.nvol_1131))       kept_nvol_1131_end = .;
        . = ALIGN(64); kept_nvolred = .;         KEEP(*(.nvolred))         kept_nvolred_end = .;
        . = ALIGN(64); kept_NVGStatVars = .;     KEEP(*(.NVGStatVars))     kept_NVGStatVars_end = .;
        . = ALIGN(CONSTANT(MAXPAGESIZE));
        kept_end = .;
    }
}
INSERT AFTER .bss;
