import { retryKindOfStatus, type RetryKind } from '#common/agents/retry-notice.ts'
import { finiteNumberOf, recordOf, textOf } from '#common/json/read.ts'
import { messageOf, promptAuthRefusal, toAdapterAuthRequiredError } from '../agent/agent-calls.ts'
import { rebuildLaunchEnv } from '../agent/agent-launch.ts'
import type { SessionFailure } from '../session-callbacks.ts'
import type { ChatSession } from '../state.ts'

const retryKinds = new Set<string>([
  'rate_limited',
  'quota_exhausted',
  'overloaded',
  'server_error',
] satisfies RetryKind[])

/** The service was not reached, as after the machine has slept. Agents give up on that within minutes. */
const networkLoss =
  /\bconnection error\b|unable to connect|request timed out|stream disconnected|error sending request|fetch failed|network error|socket hang up|\b(econnreset|econnrefused|enotfound|eai_again|etimedout)\b/i
export const tellsOfNetworkLoss = (message: string): boolean => networkLoss.test(message)

/** What the words of agents and model providers mean; the first that fits counts. */
const wordings: [RetryKind, RegExp][] = [
  [
    'quota_exhausted',
    /\b(usage|session|weekly|spending|plan|credit)s? limit|\b(hit|reached) your\b.*\blimit\b|\bquota\b|out of (credits|tokens|(extra )?usage)|\bbilling(?![\w-]*\.\w)/i,
  ],
  ['rate_limited', /rate[ _-]?limit|too many requests/i],
  ['overloaded', /\boverloaded\b|\bhigh demand\b/i],
  ['server_error', networkLoss],
]
const statusWording =
  /^\W*([45]\d\d)\b|\b(?:status(?: code)?|error(?: code)?|code|http(?:\/[\d.]+)?)[\s:=("']{1,3}([45]\d\d)\b/i

/** What fails on this computer has words in common with it, such as a quota of the disk. */
const localFault = /\bE(DQUOT|NOSPC|ROFS|ACCES|PERM|IO)\b|\bdisk quota\b|no space left/i
/** Files and addresses may be named after anything. */
const paths = /\S*[/\\]\S*/g

/** Names why a prompt failed, in the words by which pages tell the user. */
export async function turnFailureOf(session: ChatSession, error: unknown, sentAt: number): Promise<SessionFailure> {
  const refusal = await promptAuthRefusal(session, error, sentAt)
  if (refusal) return { code: kindOf(refusal) ?? 'program_error', message: refusal }
  const authError = toAdapterAuthRequiredError(session, error, 'prompt')
  if (authError) return { code: 'auth_failed', message: authError.message }
  const given = recordOf(error)?.data
  const data = recordOf(given)
  const message =
    textOf(data?.details) ?? textOf(data?.message) ?? textOf(given) ?? messageOf(error).replace(/^Internal error: /, '')
  const named = textOf(data?.errorKind)
  if (named === 'model_not_found') return modelUnavailable(session, message)
  const status =
    finiteNumberOf(data?.status) ?? finiteNumberOf(data?.httpStatusCode) ?? readFailureStatus(session, sentAt)
  const kind =
    named && retryKinds.has(named)
      ? named
      : ((status && retryKindOfStatus(status)) ?? kindOf(message) ?? kindOf(named ?? ''))
  return { code: kind || 'program_error', message }
}

function readFailureStatus(session: ChatSession, since: number): number | undefined {
  const { initializedAdapter: adapter, acpSessionId } = session
  if (acpSessionId === undefined) return undefined
  return adapter.readFailureStatus?.({ env: rebuildLaunchEnv(session), acpSessionId, since })
}

/** A gateway or a cloud may lack a model that the agent offers, and the user may not know that one is in between. */
function modelUnavailable(session: ChatSession, message: string): SessionFailure {
  const { initializedAdapter: adapter, services, accountId } = session
  const ownNames = new Set(services.signIns.listAdapterAuthEnvNames(adapter.id, accountId))
  const modelRoute = adapter.detectModelRoute?.(rebuildLaunchEnv(session), ownNames)
  return { code: 'program_error', message, hostCode: 'model_unavailable', ...(modelRoute && { modelRoute }) }
}

/** By the words alone, for want of anything better. */
export function kindOf(message: string): RetryKind | undefined {
  if (localFault.test(message)) return undefined
  const text = message.replace(paths, ' ')
  const named = wordings.find(([, wording]) => wording.test(text))?.[0]
  if (named) return named
  const [, first, status = first] = statusWording.exec(text) ?? []
  return status === undefined ? undefined : retryKindOfStatus(Number(status))
}
