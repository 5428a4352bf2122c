import { codexRetryKind, retryKindOfStatus, type RetryKind } from '#common/agents/retry-notice.ts'
import { finiteNumberOf, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { mentionsSpentPlan, statedRetryKind } from '#backend/agents/adapters/shared/stated-failure.ts'
import { isAuthFailure, provesAuthFailure } from '#backend/agents/launch/auth-failure.ts'
import { messageOf, promptAuthRefusal, toAdapterAuthRequiredError } from '../agent/agent-calls.ts'
import { rebuildLaunchEnv } from '../agent/agent-launch.ts'
import type { SessionFailure } from '../session-callbacks.ts'
import type { ChatSession } from '../state.ts'
import { currentHold } from './usage-limits.ts'

/** Agents' names for the failures of their model requests. */
const kindsByName = new Map<string | undefined, RetryKind>([
  ['rate_limited', 'rate_limited'],
  ['rate_limit', 'rate_limited'],
  ['quota_exhausted', 'quota_exhausted'],
  ['billing_error', 'quota_exhausted'],
  ['account_on_hold', 'quota_exhausted'],
  ['overloaded', 'overloaded'],
  ['server_error', 'server_error'],
])

/** Names why a prompt failed, in the words by which pages tell the user. */
export async function turnFailureOf(session: ChatSession, error: unknown, sentAt: number): Promise<SessionFailure> {
  const refusal = await promptAuthRefusal(session, error, sentAt)
  if (refusal) return { code: (await kindOfMessage(session, refusal)) ?? 'program_error', message: refusal }
  if (await isSignedOut(session, error)) {
    const authError = toAdapterAuthRequiredError(session, error, 'prompt')
    if (authError) return { code: 'auth_failed', message: authError.message }
  }
  const given = recordOf(error)?.data
  const data = recordOf(given)
  const message =
    textOf(data?.details) ?? textOf(data?.message) ?? textOf(given) ?? messageOf(error).replace(/^Internal error: /, '')
  if (data?.errorKind === 'model_not_found') return modelUnavailable(session, message)
  const told = toldFailure(session, data, sentAt)
  const kind = told ? told.kind : await kindOfMessage(session, message)
  // Many services answer both with the same status.
  const code = kind === 'rate_limited' && mentionsSpentPlan(message) ? 'quota_exhausted' : kind
  return { code: code ?? 'program_error', message }
}

/**
 * What the error tells beside its message. Undefined when that is nothing; without a kind when no further try would
 * help.
 */
function toldFailure(
  session: ChatSession,
  data: JsonRecord | undefined,
  sentAt: number,
): { kind: RetryKind | undefined } | undefined {
  const name = textOf(data?.errorKind)
  if (name !== undefined && name !== 'unknown') return { kind: kindsByName.get(name) }
  const status =
    finiteNumberOf(data?.status) ?? finiteNumberOf(data?.httpStatusCode) ?? readFailureStatus(session, sentAt)
  if (status) return { kind: retryKindOfStatus(status) }
  if (data?.codexErrorInfo) return { kind: codexRetryKind(data.codexErrorInfo) }
  // The agent has tried the request again by itself until it gave up.
  return session.retrying && { kind: session.retrying.kind ?? 'server_error' }
}

async function kindOfMessage(session: ChatSession, message: string): Promise<RetryKind | undefined> {
  const stated = statedRetryKind(message)
  if (stated || !mentionsSpentPlan(message)) return stated
  const { services, adapterId, accountId } = session
  if (!currentHold(session)) await services.quotaHolds.refreshForLimit(adapterId, accountId, false)
  return currentHold(session) ? 'quota_exhausted' : undefined
}

/**
 * Whether an error means that the account is signed out. One that only sounds like it has the account's login checked.
 */
async function isSignedOut(session: ChatSession, error: unknown): Promise<boolean> {
  const { adapterId, accountId, initializedAdapter: adapter, logger, services } = session
  if (provesAuthFailure(error)) return true
  if (!isAuthFailure(error)) return false
  try {
    return (await services.signIns.checkSignIn(adapter, accountId, { anew: true })).is === 'no'
  } catch (err) {
    logger.warn('the sign-in was not checked after a failed prompt', { adapterId, err })
    return false
  }
}

function readFailureStatus(session: ChatSession, since: number): number | undefined {
  const { initializedAdapter: adapter, acpSessionId } = session
  if (acpSessionId === undefined) return undefined
  return adapter.readFailureStatus?.({ env: rebuildLaunchEnv(session), acpSessionId, since })
}

/**
 * The failure for a model that is missing. A gateway or a cloud may lack a model that the agent offers, and the user
 * may not know that one is in between.
 */
function modelUnavailable(session: ChatSession, message: string): SessionFailure {
  const { initializedAdapter: adapter, services, accountId } = session
  const ownNames = new Set(services.signIns.listAdapterAuthEnvNames(adapter.id, accountId))
  const modelRoute = adapter.detectModelRoute?.(rebuildLaunchEnv(session), ownNames)
  return { code: 'program_error', message, hostCode: 'model_unavailable', ...(modelRoute && { modelRoute }) }
}
