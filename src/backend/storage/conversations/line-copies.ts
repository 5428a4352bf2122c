import { basename } from 'node:path'

/**
 * Older data folders hold copies of conversations that lie in their program's database, one update a line. Each goes once the
 * conversation itself was read; some are all that is left of one.
 */
export const isLineCopy = (path: string) => /^conversation-[0-9a-f]{16}\.jsonl$/.test(basename(path))
