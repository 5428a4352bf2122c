/**
 * The emulator unpacks its tables of character widths as it loads, and wrongly takes their buffer to begin where its
 * memory does. Small buffers share memory, so pooling must be off until `grapheme-widths.ts` has loaded the tables.
 */
export const poolSize = Buffer.poolSize

Buffer.poolSize = 0
