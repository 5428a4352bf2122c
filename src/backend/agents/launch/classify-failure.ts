import { isRecord } from '#common/json/read.ts'
import { isCancellation } from '#backend/foundation/crash-privacy/expected-errors.ts'
import { isAuthFailure } from './auth-failure.ts'

/** What kind of failure an agent's call ended in, in a word for the log. */
export function classifyFailure(error: unknown): string {
  if (isCancellation(error)) return 'cancelled'
  if (error instanceof Error && error.name === 'TimeoutError') return 'timeout'
  if (isAuthFailure(error)) return 'auth'
  const code = isRecord(error) ? error.code : undefined
  if (typeof code === 'number') return rpcKinds[code] ?? 'rpc'
  return typeof code === 'string' ? 'system' : 'other'
}

const rpcKinds: Record<number, string> = {
  [-32700]: 'parse-error',
  [-32600]: 'invalid-request',
  [-32601]: 'method-not-found',
  [-32602]: 'invalid-params',
  [-32603]: 'internal',
  [-32800]: 'cancelled',
  [-32002]: 'not-found',
}
