import { finiteNumberOf, isRecord, type JsonRecord } from '#common/json/read.ts'
import { rpcCodes } from '#common/json/rpc-codes.ts'

const signInWording = new RegExp(
  [
    String.raw`not (logged|signed) in`,
    String.raw`(logged|signed) out`,
    String.raw`(log|sign)[ -]?in (is )?(required|again)`,
    String.raw`(please|must|need to|have to) (first )?(log|sign|re-?authenticate|authenticate)\b`,
    String.raw`run\b.{0,30}\b(login|auth)\b`,
    String.raw`authentication (is )?(required|failed|error)`,
    String.raw`not authenticated|unauthenticated|unauthori[sz]ed`,
    String.raw`(invalid|missing|incorrect) (api key|credentials?|access token|auth token)`,
    String.raw`(credentials?|login|access token|auth token|oauth token) (has |have |is )?expired`,
  ].join('|'),
  'i',
)

const signInStatuses = new Set<unknown>([401, 403])

/**
 * What an error says of itself by its kind or status. That counts for more than its words, which may quote a tool, a
 * file or another service.
 */
function toldKind({ errorKind, status, httpStatusCode }: JsonRecord): 'sign-in' | 'other' | undefined {
  if (errorKind === 'authentication_failed') return 'sign-in'
  if (typeof errorKind === 'string' && errorKind !== 'unknown') return 'other'
  const code = finiteNumberOf(status) ?? finiteNumberOf(httpStatusCode)
  return code !== undefined && !signInStatuses.has(code) ? 'other' : undefined
}

/** Whether an agent's error sounds as if its account were signed out. Words alone never end a sign-in. */
export function isAuthFailure(error: unknown): boolean {
  if (typeof error === 'string') return signInWording.test(error)
  if (!isRecord(error)) return false
  if (provesAuthFailure(error)) return true
  const { data, message } = error
  if (isRecord(data)) {
    if (toldKind(data) === 'other') return false
    if (typeof data.details === 'string' && signInWording.test(data.details)) return true
  }
  return typeof message === 'string' && signInWording.test(message)
}

/** Whether the agent itself says that its account is signed out, by the code or the kind of its error. */
export const provesAuthFailure = (error: unknown): boolean =>
  isRecord(error) &&
  (error.code === rpcCodes.serverError || (isRecord(error.data) && toldKind(error.data) === 'sign-in'))
