import type { ToolCallStatus } from '#common/session/acp.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { displayPhase } from '#ui/session/view/status/session-facts.ts'

/** What a node is doing, the most urgent state first. */
export const pulses = {
  waiting: { colour: 'oklch(var(--status-attention))', label: 'agentGraph.pulse.waiting' },
  live: { colour: 'oklch(var(--status-info))', label: 'agentGraph.pulse.live' },
  failed: { colour: 'oklch(var(--status-danger))', label: 'agentGraph.pulse.failed' },
  done: { colour: 'oklch(var(--status-success))', label: 'agentGraph.pulse.done' },
  idle: { colour: 'oklch(var(--status-dormant))', label: 'agentGraph.pulse.idle' },
} as const
export type Pulse = keyof typeof pulses

/** The most urgent of several pulses. */
export const combinePulses = (given: readonly Pulse[]): Pulse | undefined =>
  (Object.keys(pulses) as Pulse[]).find((pulse) => given.includes(pulse))

export const isInFlight = ({ status }: { status: ToolCallStatus }): boolean =>
  status !== 'completed' && status !== 'failed'

/** The pulse of a tool call. A call that was left open when its turn ended isn't running. */
export function pulseOfCall(call: { status: ToolCallStatus; interrupted?: boolean }): Pulse {
  if (call.status === 'failed') return 'failed'
  if (!isInFlight(call)) return 'done'
  return call.interrupted ? 'idle' : 'live'
}

export function pulseOfSession(session: SessionRecord): Pulse {
  switch (displayPhase(session)) {
    case 'waiting':
      return 'waiting'
    case 'spawning':
    case 'running':
    case 'background':
      return 'live'
    case 'errored':
      return 'failed'
    case 'unread':
      return 'done'
    default:
      return 'idle'
  }
}
