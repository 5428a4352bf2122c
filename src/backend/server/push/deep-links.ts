/** Where in a task a notice leads. */
export type LinkedPlace = Partial<Record<(typeof parameters)[number], string>>

const parameters = ['session', 'request', 'approval', 'terminal'] as const

export function taskDeepLink(taskId: string, place: LinkedPlace = {}): string {
  const query = new URLSearchParams(parameters.flatMap((name) => (place[name] ? [[name, place[name]]] : [])))
  return `/#/task-detail/${encodeURIComponent(taskId)}${query.size > 0 ? `?${query}` : ''}`
}
