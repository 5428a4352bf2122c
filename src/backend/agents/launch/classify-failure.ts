import { isRecord } from '#common/json/read.ts'
import { rpcCodes } from '#common/json/rpc-codes.ts'
import { isCancellation } from '#common/async/cancellation.ts'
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
  [rpcCodes.parseError]: 'parse-error',
  [rpcCodes.invalidRequest]: 'invalid-request',
  [rpcCodes.methodNotFound]: 'method-not-found',
  [rpcCodes.invalidParams]: 'invalid-params',
  [rpcCodes.internalError]: 'internal',
  [rpcCodes.cancelled]: 'cancelled',
  [rpcCodes.resourceNotFound]: 'not-found',
}
