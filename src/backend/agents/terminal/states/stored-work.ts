import { z } from 'zod'
import { readList, storeList } from '../stored-lists.ts'
import type { TerminalSession } from '../terminal-session.ts'

type WorkOfSession = Pick<TerminalSession, 'id' | 'services' | 'tracker'>

/**
 * Keeps the list of background work for the next back end: a program tells of its commands in the background only as a
 * turn ends.
 */
const fileName = 'background-work.json'
const storedTasks = z.array(z.object({ taskId: z.string(), description: z.string() }))

export const storeBackgroundWork = (session: WorkOfSession): void =>
  storeList(session, fileName, session.tracker.backgroundTasks())

export function restoreBackgroundWork(session: WorkOfSession): void {
  const backgroundTasks = readList(session, fileName, storedTasks)
  session.tracker.restore({ backgroundTasks, holdingIds: [], unreadHeld: false })
}
