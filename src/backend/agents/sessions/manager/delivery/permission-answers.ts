import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** Fails for an option that the request doesn't offer. */
export async function answerPermission(
  _context: ManagerContext,
  _id: string,
  _requestId: string,
  _optionId: string,
  _cacheForSession = false,
): Promise<'answered' | 'already-decided'> {
  return unfinished('answerPermission')
}
