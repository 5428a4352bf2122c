import { z } from 'zod'
import { parseJson } from '#common/json/read.ts'
import type { TerminalSession } from '../terminal-session.ts'

type WorkOfSession = Pick<TerminalSession, 'id' | 'services' | 'tracker'>

/** A program tells of its commands in the background only as a turn ends, and they outlive the back end. */
const fileName = 'background-work.json'
const storedTasks = z.array(z.object({ taskId: z.string(), description: z.string() }))

export function storeBackgroundWork({ id: sessionId, tracker, services: { folders, logger } }: WorkOfSession): void {
  const tasks = tracker.backgroundTasks()
  try {
    if (tasks.length > 0) folders.write(sessionId, fileName, JSON.stringify(tasks))
    else folders.remove(sessionId, fileName)
  } catch (err) {
    logger.warn('background work of a terminal session was not stored', { sessionId, err })
  }
}

export function restoreBackgroundWork({ id, tracker, services }: WorkOfSession): void {
  const backgroundTasks = storedTasks.safeParse(parseJson(services.folders.read(id, fileName) ?? '')).data ?? []
  tracker.restore({ backgroundTasks, holdingIds: [], unreadHeld: false })
}
