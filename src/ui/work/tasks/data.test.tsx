/*
 * Checks the caches and refresh hooks behind a task's page against a fake client, so each test
 * decides what the back end answers and when. The cases on stages, linked history and refreshes
 * turn on order: an event that overtakes a read, a failed read after a good one, a second click
 * while the first run is still going. Their steps therefore can't be swapped. The folder case is a
 * plain call on a fixed list.
 */
import { QueryClient, QueryObserver } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { StoredTaskStage } from '#common/tasks/task-stages.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { startEventBridge } from '#ui/foundation/events/event-bridge.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useTaskLinkRefreshGroups, useTaskRelatedRefresh } from '#ui/providers/data/link-refresh.ts'
import { panelLinkedTaskHistoryQuery } from './linked-task-history.ts'
import { distinctTaskPlaces } from './task-places.ts'
import followTaskStages from './task-stages.events.ts'
import { applyTaskStageUpdates, taskStagesQuery, type TaskStageUpdate } from './task-stages.ts'

const explicit: StoredTaskStage['explicit'] = {
  stage: 'review',
  source: 'user',
  sessionId: null,
  evidenceStage: null,
  setAt: '1',
}
/**
 * The observed stage and the chosen one differ on purpose, so a result shows which of the two an
 * update has touched.
 */
const row: StoredTaskStage = { taskId: 't', stage: 'development', observed: true, explicit }

test.each<{ name: string; update: Omit<TaskStageUpdate, 'taskId'>; after: StoredTaskStage[] | 'the same list' }>([
  { name: 'no stage keeps the known one', update: { stage: null }, after: 'the same list' },
  { name: 'a choice that is taken back goes', update: { explicit: null }, after: [{ ...row, explicit: null }] },
  { name: 'a stage leaves the choice alone', update: { stage: 'done' }, after: [{ ...row, stage: 'done' }] },
])('of a changed stage, $name', ({ update, after }) => {
  const queryClient = new QueryClient()
  const before = [row]
  queryClient.setQueryData(queryKeys.taskStages(), before)
  applyTaskStageUpdates(queryClient, [{ taskId: 't', ...update }])
  const now = queryClient.getQueryData(queryKeys.taskStages())
  // `toEqual` can't tell a list from an equal copy, so identity is turned into a text first and
  // compared as such.
  expect(now === before ? 'the same list' : now).toEqual(after)
})

test('a stage that changes while the list is on its way stays changed', async () => {
  const queryClient = createPageQueryClient()
  const { events, emit } = createEventHub()
  // Holds the resolver of each read: its length counts the reads, and the test ends them by hand.
  const answers: ((stages: StoredTaskStage[]) => void)[] = []
  const listTaskStages = () => new Promise<StoredTaskStage[]>((answer) => answers.push(answer))
  const client = fakeClient({ events, app: { listTaskStages } })
  startEventBridge({ client, queryClient, slots: [followTaskStages] })
  // Subscribing starts the first read, since the cache is still empty. It has to happen before the
  // event, or no read would be under way.
  new QueryObserver(queryClient, taskStagesQuery(client)).subscribe(() => {})

  const changed: StoredTaskStage = { ...row, stage: 'done' }
  emit('task-stages-changed', [changed])
  // This answer was asked for before the event and still has the old stage. If it were the last
  // word, `development` would replace `done`, so a second read must follow.
  answers[0]!([row])
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  answers[1]!([changed])
  await vi.waitFor(() => expect(queryClient.getQueryData(queryKeys.taskStages())).toEqual([changed]))
})

test('a task works once in each folder that is on the disk', () => {
  const folder = { kind: 'folder', resourceId: 'f', name: 'Notes', path: '/notes', onDisk: true }
  const worktree = { kind: 'worktree', worktreeId: 'w', repo: { id: 'r', name: 'shop' }, branch: 'cart', goneAt: null }
  const resources = [
    { ...worktree, path: '/shop' },
    { ...folder, path: '/shop/' },
    folder,
    { ...folder, path: '/lost', onDisk: false },
    { ...worktree, path: '/gone', goneAt: '1' },
  ] as TaskResourceRecord[]
  // `/shop/` and `/shop` count as one place, and the worktree, which comes first, is kept. `/lost`
  // is not on the disk and `/gone` has a `goneAt`, so two of five remain.
  expect(distinctTaskPlaces(resources)).toEqual([
    { id: 'w', kind: 'worktree', title: 'shop', branch: 'cart', path: '/shop' },
    { id: 'f', kind: 'folder', title: 'Notes', branch: null, path: '/notes' },
  ])
})

test('a panel never shows the history of what it asked for before', async () => {
  const getLinkedTaskHistory = vi.fn<() => Promise<Record<string, TaskSummary[]>>>().mockResolvedValue({ one: [] })
  const client = fakeClient({ app: { getLinkedTaskHistory } })
  const queryClient = new QueryClient({ defaultOptions: { queries: { retry: false } } })
  const read = async (url: string) => {
    const { asked, options } = panelLinkedTaskHistoryQuery(client, {
      kind: 'pr',
      panelId: 'p',
      urls: [url],
      issues: [],
    })
    // When the request fails and the cached answer has the same `asked`, the query throws; what
    // the cache still holds is then read, as a panel would show it.
    const answer = await queryClient.fetchQuery(options).catch(() => queryClient.getQueryData(options.queryKey)!)
    return Object.keys(answer).map((key) => (key === asked ? 'asked' : key))
  }
  expect(await read('one')).toEqual(['one', 'asked'])
  getLinkedTaskHistory.mockRejectedValue(new Error('No answer'))
  expect(await read('one')).toEqual(['one', 'asked'])
  // Same panel, so same cache entry, but its `asked` is for `one`. The failure therefore yields an
  // empty answer marked for `two`, which replaces the old history.
  expect(await read('two')).toEqual(['asked'])
})

test('links are refreshed once at a time, and not before their providers want it', async () => {
  const runs: string[] = []
  // Never settled, so the first group refresh is still running when `Group` is pressed again.
  const running = Promise.withResolvers<never>()
  function Refresh() {
    const { start, finish, cooldownSeconds } = useTaskRelatedRefresh('t')
    const { refreshGroup } = useTaskLinkRefreshGroups('t')
    const wait = (retryAfterMs: number) => ({ providerId: 'github' as const, retryAfterMs })
    return (
      <>
        <button onClick={() => runs.push(String(start()))}>Start</button>
        <button onClick={() => finish({ rateLimited: [wait(30_000), wait(90_000)] })}>Finish</button>
        <button onClick={() => void refreshGroup('pr', () => (runs.push('group'), running.promise))}>Group</button>
        <output>{cooldownSeconds ?? 'ready'}</output>
      </>
    )
  }
  await openTestWindow({ pages: { dashboard: Refresh } })
  const press = (name: string) => page.getByRole('button', { name }).click()
  for (const name of ['Start', 'Start', 'Finish']) await press(name)
  // The longer wait counts: 90 seconds, not 30. The pattern accepts 80 to 90 because the countdown
  // may already have moved.
  await expect.element(page.getByRole('status')).toHaveTextContent(/^(90|8\d)$/)
  for (const name of ['Start', 'Group', 'Group']) await press(name)
  // The second `Start` is refused because the first hasn't finished, the third because of the
  // cooldown. The cooldown doesn't stop `Group`, but its own unfinished run stops the second
  // press.
  expect(runs).toEqual(['true', 'false', 'false', 'group'])
})
