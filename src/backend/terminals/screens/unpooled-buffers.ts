/**
 * The emulator's width tables are unpacked as they load, from a buffer that is taken to begin where its memory does.
 * Buffers of that size share memory, so they have to stand alone until `grapheme-widths.ts` has loaded the tables.
 */
export const poolSize = Buffer.poolSize

Buffer.poolSize = 0
