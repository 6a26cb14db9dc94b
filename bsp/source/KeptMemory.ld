/* Gathers the battery-backed variables of the whole program between two page borders, so that the
   state file can be mapped over them and touches nothing else. Added to the linker's own script.
   The names of the sections stand in KeptMemory.h; KeptMemory.cpp finds them by these symbols.
   Within a section the files stand in the order of their names, however they were linked. What the
   partner of a pair copies as raw bytes stands last, from kept_copied on. */
SECTIONS
{
    .battery_backed (NOLOAD) : ALIGN(CONSTANT(MAXPAGESIZE))
    {
        kept_start = .;
        . = ALIGN(64); kept_nvram_signature = .;
        KEEP(SORT(*)(.bss.kept.nvram_signature)) kept_nvram_signature_end = .;
        . = ALIGN(64); kept_boot_info = .;
        KEEP(SORT(*)(.bss.kept.boot_info)) kept_boot_info_end = .;
        . = ALIGN(64); kept_traceback = .;
        KEEP(SORT(*)(.bss.kept.traceback)) kept_traceback_end = .;
        . = ALIGN(64); kept_mjf = .;
        KEEP(SORT(*)(.bss.kept.mjf)) kept_mjf_end = .;
        . = ALIGN(64); kept_ColdZ = .;
        KEEP(SORT(*)(.bss.kept.ColdZ)) kept_ColdZ_end = .;
        . = ALIGN(64); kept_nvolred = .;
        KEEP(SORT(*)(.bss.kept.nvolred)) kept_nvolred_end = .;
        . = ALIGN(64); kept_copied = .;
        . = ALIGN(64); kept_HeapX = .;
        KEEP(SORT(*)(.bss.kept.HeapX)) kept_HeapX_end = .;
        . = ALIGN(64); kept_mirrored = .;
        KEEP(SORT(*)(.bss.kept.mirrored)) kept_mirrored_end = .;
        . = ALIGN(64); kept_nvol_1131 = .;
        KEEP(SORT(*)(.bss.kept.nvol_1131)) kept_nvol_1131_end = .;
        . = ALIGN(64); kept_NVGStatVars = .;
        KEEP(SORT(*)(.bss.kept.NVGStatVars)) kept_NVGStatVars_end = .;
        . = ALIGN(CONSTANT(MAXPAGESIZE));
        kept_end = .;
    }
}
INSERT AFTER .bss;
