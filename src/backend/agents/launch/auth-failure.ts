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

const signInStatuses = new Set([401, 403])

/** A kind of error or a status says more than words, which may quote a tool, a file or another service. */
function namesOtherFault({ errorKind, status, httpStatusCode }: JsonRecord): boolean {
  if (typeof errorKind === 'string' && errorKind !== 'unknown') return true
  const code = finiteNumberOf(status) ?? finiteNumberOf(httpStatusCode)
  return code !== undefined && !signInStatuses.has(code)
}

/** Whether an agent's error means that its account is not signed in. */
export function isAuthFailure(error: unknown): boolean {
  if (typeof error === 'string') return signInWording.test(error)
  if (!isRecord(error)) return false
  if (error.code === rpcCodes.serverError) return true
  const { data, message } = error
  if (isRecord(data)) {
    if (data.errorKind === 'authentication_failed') return true
    if (namesOtherFault(data)) return false
    if (typeof data.details === 'string' && signInWording.test(data.details)) return true
  }
  return typeof message === 'string' && signInWording.test(message)
}
