import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

export async function restartSession(
  _context: ManagerContext,
  _id: string,
  _options: { reloadEnv?: boolean } = {},
  _overrides?: LaunchOverrides,
): Promise<void> {
  return unfinished('restartSession')
}
