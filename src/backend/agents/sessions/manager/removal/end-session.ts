import type { ManagerContext } from '../manager-context.ts'
import { stop } from '../stopping/stop-session.ts'
import { unfinished } from '../unfinished.ts'

/** What a person or a tool asks for: the agent ends, and the session stays. */
export async function stopSession(
  context: ManagerContext,
  id: string,
  { force = false, confirmHostAgentEnded = false }: { force?: boolean; confirmHostAgentEnded?: boolean } = {},
): Promise<void> {
  context.operations.requestStop(id)
  await stop(context, id, { grace: !force, deliberate: true, hostAgentConfirmedByUser: confirmHostAgentEnded })
}

/** Ends the process and lets go of the session's object. */
export async function terminate(
  _context: ManagerContext,
  _id: string,
  _options: { deleting?: boolean; shareClosingRoster?: boolean } = {},
): Promise<void> {
  return unfinished('terminate')
}

export async function stopTaskAgents(
  _context: ManagerContext,
  _taskIds: readonly string[],
  _options: { exceptSessionId?: string } = {},
): Promise<void> {
  return unfinished('stopTaskAgents')
}
