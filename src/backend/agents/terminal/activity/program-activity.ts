import { setTimeout as sleep } from 'node:timers/promises'
import { readBoxText, type KeyFocus } from '#backend/agents/adapters/shared/key-focus.ts'
import type { TerminalSession } from '../terminal-session.ts'

/**
 * What the program in a terminal is doing. Whoever types, waits, wakes or shows a state asks here. `asking`: a dialog
 * of the program takes the keys. `unknown`: a dialog may take them, because the program's hooks have told nothing since
 * it was found again at work, or because its input line isn't where it was.
 */
export type ProgramActivity = 'starting' | 'ready' | 'working' | 'asking' | 'unknown'

/**
 * What the program does by what is known already. The best source decides: its hooks, then the status that it prints,
 * then its screen, then whether it is silent.
 */
export function activityOf(session: TerminalSession, hasDialog = session.run.dialogOnScreen): ProgramActivity {
  const { run, tracker } = session
  if (run.openPrompts.size > 0 || run.programBlockedOn || hasDialog) return 'asking'
  if (run.turnOpen && owesHookSinceReturn(session)) return 'unknown'
  if (run.turnOpen || tracker.unreadHeld) return 'working'
  return run.inputQueue.isOpen ? 'ready' : 'starting'
}

const owesHookSinceReturn = ({ run, statusFromOutput }: TerminalSession) =>
  !run.freshProcess && !statusFromOutput && !run.hookSeenSinceSpawn && !run.hooksSilentLapsed

/** What the program does, after a look at its screen. `typed` is text of ours that stands on its line. */
export async function readActivity(session: TerminalSession, typed = ''): Promise<ProgramActivity> {
  const { run, services } = session
  let focus = await readKeyFocus(session, typed)
  const isLineGone = () => focus === 'unknown' && run.lineSeen && typed === ''
  // While a program draws, its line may be missing for a moment.
  for (let looks = 1; isLineGone() && looks < maxLooks; looks++) {
    await sleep(services.times.lineLookMs)
    focus = await readKeyFocus(session, typed)
  }
  run.lineSeen ||= focus === 'line'
  const known = activityOf(session, focus === 'dialog')
  if (known === 'asking') return known
  if (isLineGone()) return 'unknown'
  return known === 'unknown' && focus === 'line' ? 'working' : known
}

/** How many lines are read of a screen: enough for the tallest window. */
export const screenLines = 200
const maxLooks = 4

const readScreen = async ({ services, terminalId }: TerminalSession) =>
  (await services.terminals.readTerminalLines(terminalId, { lines: screenLines })).lines

export async function readKeyFocus(session: TerminalSession, typed = ''): Promise<KeyFocus> {
  const { terminalKeyFocus } = session.adapter
  return terminalKeyFocus ? terminalKeyFocus(await readScreen(session), typed) : 'unknown'
}

/** The text in the program's input box; undefined when the box isn't found. */
export const readLine = (session: TerminalSession): Promise<string | undefined> =>
  readScreen(session).then(readBoxText, () => undefined)

/** Waits until the program has read what was typed, as its input box shows. A busy machine may take seconds. */
export async function lineChanges(session: TerminalSession, before: string | undefined, maxMs: number): Promise<void> {
  const { lineLookMs } = session.services.times
  for (let waitedMs = 0; before !== undefined && waitedMs < maxMs; waitedMs += lineLookMs) {
    if ((await readLine(session)) !== before) return
    await sleep(lineLookMs)
  }
}

export const mayBeAsking = (activity: ProgramActivity): boolean => activity === 'asking' || activity === 'unknown'

/** Whether the program shows a dialog; undefined while its screen can't be read. Never fails. */
export const isAsking = (session: TerminalSession): Promise<boolean | undefined> =>
  readActivity(session).then(
    (activity) => activity === 'asking',
    () => undefined,
  )
