import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { ReconnectOptions, ReconnectResult } from '../reconnect/reconnect-session.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** Starts the agent of a stored session again, behind every reconnect. */
export async function launchResumed(
  _context: ManagerContext,
  _id: string,
  _overrides?: LaunchOverrides,
  _options: ReconnectOptions = {},
): Promise<ReconnectResult> {
  return unfinished('launchResumed')
}
