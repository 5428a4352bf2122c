/*
 * Builds the path inside the app that opens a task, with the ids of a more exact place as query
 * parameters.
 */
import type { ShownTarget } from '#contract/desktop-channels/host-bridge.ts'

/** The place in a task to which a notice leads. */
export type TaskTarget = ShownTarget & { taskId: string }

const parameters = {
  session: 'sessionId',
  request: 'requestId',
  approval: 'approvalId',
  terminal: 'terminalId',
} as const

export function taskDeepLink(target: TaskTarget): string {
  // Missing and empty ids are left out: task 't 1' with session 's1' gives
  // '/#/task-detail/t%201?session=s1'.
  const given = Object.entries(parameters).flatMap(([name, field]) => (target[field] ? [[name, target[field]]] : []))
  const query = new URLSearchParams(given)
  return `/#/task-detail/${encodeURIComponent(target.taskId)}${query.size > 0 ? `?${query}` : ''}`
}
