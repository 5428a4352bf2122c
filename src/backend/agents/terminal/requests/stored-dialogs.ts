import { z } from 'zod'
import { recordOf } from '#common/json/read.ts'
import { readList, storeList } from '../stored-lists.ts'
import type { OpenRequest } from '../terminal-run.ts'
import type { TerminalSession } from '../terminal-session.ts'

type DialogsOfSession = Pick<TerminalSession, 'id' | 'run' | 'services'>

/** Keeps dialogs for the next back end. Where no hook waits for the answer, a program tells of its dialog only once. */
const fileName = 'open-dialogs.json'
const storedDialogs = z.array(
  z.custom<OpenRequest>((value) => typeof recordOf(recordOf(value)?.shown)?.requestId === 'string'),
)

export function storeDialogs(session: DialogsOfSession): void {
  const { run } = session
  const dialogs = [...run.openPrompts.values()].filter(({ isHeld }) => !isHeld)
  const content = JSON.stringify(dialogs)
  if (content === run.storedDialogs) return
  run.storedDialogs = content
  storeList(session, fileName, dialogs)
}

export function restoreDialogs(session: DialogsOfSession): void {
  for (const dialog of readList(session, fileName, storedDialogs))
    session.run.openPrompts.set(dialog.shown.requestId, dialog)
}
