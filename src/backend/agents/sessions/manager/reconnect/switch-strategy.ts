import type { SessionStrategy } from '#common/session/state.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

export async function switchSessionStrategy(
  _context: ManagerContext,
  _id: string,
  _strategy: SessionStrategy,
  _options: { stopLiveWork?: boolean; start?: boolean } = {},
): Promise<{ sessionId: string }> {
  return unfinished('switchSessionStrategy')
}
