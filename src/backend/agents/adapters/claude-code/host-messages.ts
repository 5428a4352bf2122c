import { agentRetry } from '#common/agents/retry-notice.ts'
import type { RateLimitReading } from '#common/agents/usage.ts'
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, isRecord, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { HostBeat } from '../members/chat.ts'

export const forwardedMessageMethod = '_claude/sdkMessage'

/** The messages of the program that the bridge passes on. Asking for all of them would double the whole stream. */
export const forwardedMessages = [
  { type: 'rate_limit_event' },
  ...[
    'session_state_changed',
    'background_tasks_changed',
    'task_started',
    'task_updated',
    'task_notification',
    'api_retry',
    'status',
  ].map((subtype) => ({ type: 'system', subtype })),
]

const windowTypes = ['five_hour', 'seven_day', 'seven_day_opus', 'seven_day_sonnet', 'overage']
/** The highest percentage that is shown before the service refuses: Orvane holds prompts back at 100. */
const almostUsedUp = 99.9

export function parseRateLimitInfo(info: unknown): RateLimitReading | null {
  const { rateLimitType: window, utilization, status, overageStatus, resetsAt } = recordOf(info) ?? {}
  if (!isText(window) || !windowTypes.includes(window)) return null
  const share = finiteNumberOf(utilization)
  let usedPercentage = share === undefined ? undefined : Math.min(share * 100, isText(status) ? almostUsedUp : Infinity)
  if (status === 'rejected') {
    const goesOn = overageStatus === 'allowed' || overageStatus === 'allowed_warning'
    usedPercentage = goesOn ? (usedPercentage ?? almostUsedUp) : 100
  }
  return usedPercentage === undefined ? null : { window, usedPercentage, resetsAt: finiteNumberOf(resetsAt) ?? null }
}

export function readHostNotification(params: unknown): HostBeat[] {
  const message = recordOf(params)?.message
  if (!isRecord(message)) return []
  if (message.type === 'rate_limit_event') {
    const reading = parseRateLimitInfo(message.rate_limit_info)
    return [{ type: 'rate-limits', windows: reading ? [reading] : [] }]
  }
  if (message.subtype === 'session_state_changed') {
    const conversationId = textOf(message.session_id)
    return [
      ...(conversationId ? [{ type: 'host-conversation', conversationId } as const] : []),
      { type: 'host-turn-level', level: message.state === 'idle' ? 'idle' : 'busy' },
    ]
  }
  if (message.subtype === 'background_tasks_changed') {
    return [{ type: 'background-census', entries: recordsOf(message.tasks).map(censusEntryOf) }]
  }
  if (message.subtype === 'status') {
    // An answer may have changed it, or the program by itself: the bridge knows only what it was asked to set.
    const modeId = textOf(message.permissionMode)
    return modeId ? [{ type: 'mode', modeId }] : []
  }
  if (message.subtype === 'api_retry') return [{ type: 'model-retry', retry: readRetry(message) }]
  return [{ type: 'subagent-lifecycle', message }]
}

function readRetry({ error_status: status, error, attempt, retry_delay_ms: delay }: JsonRecord) {
  const nextRetryAt = Date.now() + (finiteNumberOf(delay) ?? 0)
  const retry = agentRetry({ status, attempt, nextRetryAt })
  const reason = error === 'unknown' ? undefined : textOf(error)?.replaceAll('_', ' ')
  return retry.kind || !reason ? retry : { ...retry, message: reason }
}

/**
 * A background task and whether the agent waits for it: for its sub-agents and workflows it does, but a command in the
 * background may run for ever.
 */
function censusEntryOf({ task_id: taskId, task_type: type, description, ambient }: JsonRecord) {
  const isTeammate = type === 'in_process_teammate'
  const holds = type === 'local_agent' || type === 'local_workflow'
  const role = isTeammate ? 'teammate' : holds ? 'holding' : 'detached'
  return { taskId, role, agent: isTeammate || type === 'local_agent' || type === 'remote_agent', ambient, description }
}
