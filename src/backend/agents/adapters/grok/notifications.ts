/*
 * Turns Grok's own session notification into a chat event when it tells of a retry under way, and
 * into an empty list otherwise.
 */
import { agentRetry } from '#common/agents/retry-notice.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import type { AcpExtensions } from '../members/chat.ts'

/** What Grok tells a chat beyond the protocol. */
export const notifications: AcpExtensions['notifications'] = {
  '_x.ai/session_notification'(params) {
    const { sessionUpdate, type, attempt, reason } = recordOf(recordOf(params)?.update) ?? {}
    if (sessionUpdate !== 'retry_state' || type !== 'retrying') return []
    // Without a status in the text this is NaN, as `Number(undefined)` is.
    const status = Number(/\(status (\d{3})\b/.exec(textOf(reason) ?? '')?.[1])
    return [{ type: 'model-retry', retry: agentRetry({ status, attempt, message: reason }) }]
  },
}
