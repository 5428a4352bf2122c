/*
 * Turns the address in a notice into a navigation of the router: a task is opened through showTask
 * with the session, request, approval or terminal it names, any other place is pushed as a path.
 */
import type { AnyRouter } from '@tanstack/react-router'
import { readTaskPageSearch } from '#ui/foundation/routes/page-searches.ts'
import { showTask } from '#ui/foundation/routes/show-task.ts'
import { taskIdOfHash, windowKindOfHash } from '#ui/foundation/routes/window-kind.ts'

/** Leads the window where a pushed notice points. An address of another origin is none of this page. */
export async function followNotice(router: AnyRouter, address: string): Promise<void> {
  const url = URL.parse(address)
  // An address that can't be parsed gives null, whose missing origin fails the comparison as well.
  if (url?.origin !== location.origin || !url.hash.startsWith('#/')) return
  // The part after '#' is a path with its own query, so it is parsed a second time;
  // '#/task-detail/t1?session=s1' yields session 's1'.
  const { searchParams } = new URL(url.hash.slice(1), url.origin)
  const taskId = windowKindOfHash(url.hash) === 'task-detail' && taskIdOfHash(url.hash)
  if (!taskId) return router.history.push(url.hash.slice(1))
  const search = readTaskPageSearch(Object.fromEntries(searchParams))
  await showTask(router, {
    taskId,
    ...(search.session && { sessionId: search.session }),
    ...(search.request && { requestId: search.request }),
    ...(search.approval && { approvalId: search.approval }),
    ...(search.terminal && { terminalId: search.terminal }),
  })
}
