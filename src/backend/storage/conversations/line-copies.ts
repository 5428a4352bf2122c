import { basename } from 'node:path'

/**
 * Whether a file is a copy that older versions made of a conversation in its program's database, one update a line. A
 * copy is deleted once the conversation itself was read; some copies are all that is left of one.
 */
export const isLineCopy = (path: string) => /^conversation-[0-9a-f]{16}\.jsonl$/.test(basename(path))
