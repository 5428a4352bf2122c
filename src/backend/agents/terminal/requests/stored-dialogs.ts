import { z } from 'zod'
import { parseJson, recordOf } from '#common/json/read.ts'
import type { OpenRequest } from '../terminal-run.ts'
import type { TerminalSession } from '../terminal-session.ts'

type DialogsOfSession = Pick<TerminalSession, 'id' | 'run' | 'services'>

/** Where no hook waits for the answer, a program tells of its dialog only once, and the dialog outlives the back end. */
const fileName = 'open-dialogs.json'
const storedDialogs = z.array(
  z.custom<OpenRequest>((value) => typeof recordOf(recordOf(value)?.shown)?.requestId === 'string'),
)

export function storeDialogs({ id: sessionId, run, services: { folders, logger } }: DialogsOfSession): void {
  const dialogs = [...run.openPrompts.values()].filter(({ isHeld }) => !isHeld)
  const content = dialogs.length > 0 ? JSON.stringify(dialogs) : ''
  if (content === run.storedDialogs) return
  run.storedDialogs = content
  try {
    if (content) folders.write(sessionId, fileName, content)
    else folders.remove(sessionId, fileName)
  } catch (err) {
    logger.warn('the dialogs of a terminal session were not stored', { sessionId, err })
  }
}

export function restoreDialogs({ id, run, services }: DialogsOfSession): void {
  const dialogs = storedDialogs.safeParse(parseJson(services.folders.read(id, fileName) ?? '')).data ?? []
  for (const dialog of dialogs) run.openPrompts.set(dialog.shown.requestId, dialog)
}
