import type { RevealTarget } from './target-reveal.ts'

const routes = { sessionId: '#/session/', taskId: '#/task/' } as const

/** What a page shows, as its address tells. */
export function readShownTarget(url: string): RevealTarget {
  const route = URL.parse(url)?.hash ?? ''
  const found = Object.entries(routes).find(([, prefix]) => route.startsWith(prefix))
  if (!found) return {}
  const [name, prefix] = found
  return { [name]: decodeURIComponent(/^[^/?]*/.exec(route.slice(prefix.length))![0]) }
}

export function routeOf({ sessionId, taskId }: RevealTarget): string | undefined {
  if (sessionId !== undefined) return routes.sessionId + encodeURIComponent(sessionId)
  if (taskId !== undefined) return routes.taskId + encodeURIComponent(taskId)
  return undefined
}
