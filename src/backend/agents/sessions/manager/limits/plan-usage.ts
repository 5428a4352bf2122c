import { isOver } from '#common/session/state.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { UsageReading } from '#common/agents/usage.ts'
import { slotOf } from './account-hold.ts'
import type { LimitsRoom } from './limits-room.ts'

/** How many agents of an account are asked: each answers as well as all. */
const maxAsked = 3

export interface AccountUsageReading {
  reading: UsageReading | null
  /** Some agent has given an answer that makes no sense. */
  unreadable: boolean
}

/** Asks agents that run under an account how much of its plan is used. Times are milliseconds. */
export async function readAccountPlanUsage(
  room: LimitsRoom,
  adapterId: string,
  accountSlot: string,
  { startedAfter, now = Date.now() }: { startedAfter?: number; now?: number } = {},
): Promise<AccountUsageReading> {
  const { launching, live, memory, times } = room
  const canAnswer = (session: AcpAgentSession) => {
    const { state, accountId } = session
    if (session.adapterId !== adapterId || state === 'spawning' || state === 'errored' || isOver(state)) return false
    if ((memory.usageBackOffs.get(session) ?? 0) > now || slotOf(room, session) !== accountSlot) return false
    if (startedAfter !== undefined && (session.agentProcessStartedAt() ?? 0) <= startedAfter) return false
    const isMultiAccount = launching.getAdapterMap().get(adapterId)?.supportsMultiAccount
    return !isMultiAccount || launching.accounts.owned(adapterId, accountId) !== undefined
  }
  const isAtWork = ({ state }: AcpAgentSession) => state === 'running'
  const able = [...live.acp.values()].filter(canAnswer)
  const asked = [...able.filter((session) => !isAtWork(session)), ...able.filter(isAtWork)].slice(0, maxAsked)

  let unreadable = false
  for (const session of asked) {
    const answer = await session.readPlanUsage()
    if (answer.kind === 'reading') return { reading: answer.reading, unreadable }
    unreadable ||= answer.kind === 'unreadable'
    if (answer.kind === 'unreadable' || answer.kind === 'unsupported') {
      memory.usageBackOffs.set(session, now + times.usageBackOffMs)
    }
  }
  return { reading: null, unreadable }
}
