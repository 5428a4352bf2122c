import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

export interface StopOptions {
  /** Cancels a running turn first and gives the agent time to end; otherwise it ends at once. On unless said. */
  grace?: boolean
  /** Tells others of the stop. On unless said. */
  announce?: boolean
  /** The session is meant to end, and is remembered as terminated. */
  deliberate?: boolean
  /** The session goes on with its next prompt. */
  sleeping?: boolean
  /** The user says that the agent outside of the sandbox is gone. */
  hostAgentConfirmedByUser?: boolean
}

/** Every stop of a session comes through here. True when it ended a process. */
export async function stop(_context: ManagerContext, _id: string, _options: StopOptions = {}): Promise<boolean> {
  return unfinished('stop')
}
