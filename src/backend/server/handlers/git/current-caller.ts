import type { GitCaller } from '#backend/repos/signing/signing-guard.ts'
import { currentRequestContext } from '#backend/server/request-context.ts'

/** The page whose request is being answered, for an operation that may have to sign. */
export function currentCaller(): GitCaller {
  const { callerId, role } = currentRequestContext()
  return { callerId, transport: role }
}
