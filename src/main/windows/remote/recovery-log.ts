/*
 * Writes the log lines for two steps of replacing a lost or restarted server connection. One
 * function asks the server to drain, waits for the answer and logs it; the other logs a single
 * outcome of a recovery. Both choose the level by how bad the result is, and neither hands a
 * result back to its caller.
 */
import { recordOf } from '#common/json/read.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { RemoteBinding } from '../first-load.ts'

export type DrainAnswer =
  | { kind: 'unsupported' }
  | { kind: 'failed'; reason: string }
  | { kind: string; result: object }

export type RequestServerDrain = (baseUrl: string, token: string, signal: AbortSignal) => Promise<DrainAnswer>

/** Lets a server finish its agents' tool calls. Never fails: the caller replaces the server in any case. */
export async function drainBeforeRestart(
  { baseUrl, token, config }: Pick<RemoteBinding, 'baseUrl' | 'token'> & { config: { id: string } },
  signal: AbortSignal,
  logger: ScopedLogger,
  requestServerDrain: RequestServerDrain,
): Promise<void> {
  const startedAt = performance.now()
  // A rejected request becomes a `failed` answer, so it takes the same path as a failure that the
  // server reported.
  const answer = await requestServerDrain(baseUrl, token, signal).catch((err: unknown): DrainAnswer => ({
    kind: 'failed',
    reason: errorMessage(err),
  }))
  const fields = { configId: config.id, elapsedMs: Math.round(performance.now() - startedAt) }
  // Tests for `result` because `kind` is an open string in that variant and cannot tell the
  // variants apart.
  if ('result' in answer) logger.info('restart drain settled', { ...fields, kind: answer.kind, ...answer.result })
  else if (answer.kind === 'unsupported') {
    logger.info('restart drain unsupported by this server; replacing without it', fields)
  } else if (signal.aborted) logger.info('restart drain cancelled with its connect', fields)
  else logger.warn('restart drain failed; replacing anyway', { ...fields, reason: answer.reason })
}

/** One outcome of bringing back a window whose connection was lost. */
export interface RecoveryDiagnostic {
  windowId: number
  stage: string
  outcome: string
  error?: unknown
}

/**
 * Outcomes logged as warnings. `exhausted` is handled before as an error, and all others are
 * information.
 */
const troubles = ['navigation-failed', 'navigation-timeout', 'readiness-timeout', 'landing-timeout']

export function logRecoveryDiagnostic({ windowId, stage, outcome, error }: RecoveryDiagnostic, logger: ScopedLogger) {
  // The code may sit on an `Error` or on a plain object. A number is logged as text, so -2 becomes
  // `-2`; any other type leaves the field out.
  const code = error instanceof Error && 'code' in error ? error.code : recordOf(error)?.code
  const hasCode = typeof code === 'string' || typeof code === 'number'
  const fields = { windowId, stage, outcome, ...(hasCode && { errorCode: String(code) }) }
  if (outcome === 'exhausted') logger.error('disconnect recovery gave up', fields)
  else logger[troubles.includes(outcome) ? 'warn' : 'info']('disconnect recovery', fields)
}
