import type { ManagerContext } from '../manager-context.ts'
import { SessionNotFoundError } from '../session-errors.ts'

/** Fails for an option that the request doesn't offer. */
export async function answerPermission(
  { live }: ManagerContext,
  id: string,
  requestId: string,
  optionId: string,
  _cacheForSession = false,
): Promise<'answered' | 'already-decided'> {
  const session = live.acp.get(id)
  if (!session) throw new SessionNotFoundError(id)
  return session.resolvePermission(requestId, optionId) ? 'answered' : 'already-decided'
}
