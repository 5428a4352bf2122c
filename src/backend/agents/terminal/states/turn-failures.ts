import { retryKindOfStatus } from '#common/agents/retry-notice.ts'
import { finiteNumberOf, recordOf, textOf } from '#common/json/read.ts'
import type { TurnFailure } from '#backend/agents/adapters/hooks/hook-event.ts'
import type { LastTurn } from '#backend/agents/adapters/members/transcripts.ts'
import { screenLines } from '../activity/program-activity.ts'
import type { TerminalSession } from '../terminal-session.ts'

/** Finds out why a turn has failed. Some programs run no hook then, and tell the reason only in their transcript. */

export interface FailureWatch {
  /** When the prompt was sent, in milliseconds. */
  promptedAt: number
  /** How far the transcript had grown by then; undefined when that is unknown. */
  startStep: Promise<number | undefined>
  /** The transcript's size when it was last looked at. */
  probedAtSize?: number
}

/** How much earlier than its prompt a failure may seem to be: some programs keep times in whole seconds. */
const clockSlackMs = 1000

async function readLastTurn(session: TerminalSession, positionOnly: boolean): Promise<LastTurn | undefined> {
  const { id: sessionId, adapter, run, services, platformSessionId } = session
  if (!platformSessionId) return undefined
  try {
    const conversation = { sessionId: platformSessionId, env: run.env, positionOnly }
    return (await adapter.externalTranscripts?.readTurnFailure?.(conversation)) ?? undefined
  } catch (err) {
    services.logger.debug('the last turn of a terminal session was not read', { sessionId, err })
    return undefined
  }
}

export function watchForTurnFailure(session: TerminalSession, promptedAt: number): void {
  if (!session.adapter.externalTranscripts?.readTurnFailure) return
  session.run.failureWatch = { promptedAt, startStep: readLastTurn(session, true).then((turn) => turn?.lastStep) }
}

/** Why the last prompt's turn has failed, as its transcript tells. Each failure is answered once. */
export async function takeTranscriptFailure(session: TerminalSession): Promise<TurnFailure | undefined> {
  const { run } = session
  const watch = run.failureWatch
  if (!watch) return undefined
  const startStep = await watch.startStep
  const turn = await readLastTurn(session, false)
  if (!turn?.failure || run.failureWatch !== watch || !session.isRunning) return undefined
  const { failure: message, failureAt, lastStep, data } = turn
  const isOfThisTurn =
    failureAt === null
      ? lastStep > (startStep ?? -1)
      : failureAt >= watch.promptedAt - clockSlackMs && failureAt !== run.lastFailureAt
  if (!isOfThisTurn) return undefined
  run.failureWatch = undefined
  run.lastFailureAt = failureAt
  return { hostCode: hostCodeOf(data), message, data }
}

/**
 * The code of a failure that only words on the screen tell of. The person is told, and nothing else follows from it.
 */
export const shownFailureCode = 'shown_in_terminal'

export async function readShownFailure({ adapter, services, terminalId }: TerminalSession) {
  if (!adapter.terminalShownFailure) return undefined
  const { lines } = await services.terminals.readTerminalLines(terminalId, { lines: screenLines })
  const message = adapter.terminalShownFailure(lines)
  return message === undefined ? undefined : { hostCode: shownFailureCode, message }
}

const hostCodes = new Map([
  ['usage_limit_exceeded', 'session_limit'],
  ['quota', 'session_limit'],
  ['quota_exhausted', 'session_limit'],
  ['server_overloaded', 'overloaded'],
  ['internal_server_error', 'server_error'],
])

function hostCodeOf(data: unknown): string {
  const { codexErrorInfo, copilotErrorType, statusCode } = recordOf(data) ?? {}
  const named = textOf(codexErrorInfo) ?? textOf(copilotErrorType) ?? 'unknown'
  const kind = hostCodes.has(named) ? named : (retryKindOfStatus(finiteNumberOf(statusCode) ?? 0) ?? named)
  return hostCodes.get(kind) ?? kind
}
