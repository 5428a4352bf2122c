import type { JsonRecord } from '#common/json/read.ts'
import type { RevealTarget, ShownInfo } from './target-reveal.ts'
import { rootRoute } from './window-record.ts'

/** What a page shows, as its address tells. */
export function readShownTarget(url: string): ShownInfo {
  const { draft: _draft, ...shown } = readRouteTarget(URL.parse(url)?.hash.slice(1) ?? '')
  return shown
}

/** What a page's route, which follows the `#` of its address, leads to. */
export function readRouteTarget(address: string): ShownInfo & Pick<RevealTarget, 'draft'> {
  const route = URL.parse(address, 'route://page')
  const idAfter = (prefix: string) => {
    const id = route?.pathname.startsWith(prefix) ? route.pathname.slice(prefix.length) : ''
    return new URLSearchParams(`id=${id.replaceAll('+', '%2B')}`).get('id')
  }
  const taskId = idAfter('/task-detail/')
  // The last form is that of earlier versions' windows.
  const sessionId = route?.searchParams.get('session') || idAfter('/session/')
  const draft = taskId && route?.searchParams.get('draft')
  return { ...(taskId && { taskId }), ...(sessionId && { sessionId }), ...(draft && { draft }) }
}

/** The first route of a window for a task's changes. `origin` says which, and the page reads it. */
export const routeOfChanges = (taskId: string, origin: JsonRecord, sessionId?: string): string =>
  `#/changes/${encodeURIComponent(taskId)}?${new URLSearchParams({
    origin: JSON.stringify(origin),
    ...(sessionId && { session: sessionId }),
  }).toString()}`

export const routeOfFile = (path: string, line?: number): string =>
  `#/file-window?${new URLSearchParams({ path, ...(line !== undefined && { line: String(line) }) }).toString()}`

/** The first route of a window that opens to show the target. */
export function routeOf({ taskId, sessionId, requestId, approvalId, terminalId, draft }: RevealTarget): string {
  const searchOf = (fields: Record<string, string | undefined>) => {
    const given = Object.entries(fields).filter((field): field is [string, string] => field[1] !== undefined)
    return given.length > 0 ? `?${new URLSearchParams(given).toString()}` : ''
  }
  if (taskId === undefined)
    return sessionId === undefined ? rootRoute : `#/dashboard${searchOf({ session: sessionId })}`
  const search = searchOf({ session: sessionId, request: requestId, approval: approvalId, terminal: terminalId, draft })
  return `#/task-detail/${encodeURIComponent(taskId)}${search}`
}
