import type { ChatSession } from '../state.ts'

/** Whether the agent is about to compact its conversation, and would lose that if it were put to sleep. */
export async function keepAwakeForIdleCompaction(_session: ChatSession, _now: number): Promise<boolean> {
  return false
}

/** Whether the agent has work planned for later. */
export async function hasScheduledWork(_session: ChatSession): Promise<boolean> {
  return false
}
