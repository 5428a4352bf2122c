import type { z } from 'zod'
import { parseJson } from '#common/json/read.ts'
import type { TerminalSession } from './terminal-session.ts'

/** Lists that outlive the back end: what a program tells only once, the next back end has to know too. */
type StoringSession = Pick<TerminalSession, 'id' | 'services'>

export function storeList(
  { id: sessionId, services: { folders, logger } }: StoringSession,
  fileName: string,
  list: readonly unknown[],
): void {
  try {
    if (list.length > 0) folders.write(sessionId, fileName, JSON.stringify(list))
    else folders.remove(sessionId, fileName)
  } catch (err) {
    logger.warn('what a terminal agent has told was not stored', { sessionId, fileName, err })
  }
}

export function readList<Item>(
  { id: sessionId, services: { folders, logger } }: StoringSession,
  fileName: string,
  schema: z.ZodType<Item[]>,
): Item[] {
  try {
    return schema.safeParse(parseJson(folders.read(sessionId, fileName) ?? '')).data ?? []
  } catch (err) {
    logger.warn('what a terminal agent has told was not read', { sessionId, fileName, err })
    return []
  }
}
