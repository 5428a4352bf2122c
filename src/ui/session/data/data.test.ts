/*
 * Checks the session data helpers against a fake client and hand-made records. The tests cover an
 * event that arrives during a read, a watcher for new items, the key of a conversation, the text
 * of a refused preview, a place that can be made again, and the lines of a quoted block. Tests
 * that need a query client create their own, so no cache is shared between them.
 */
import { QueryClient } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { agentSessionsQuery } from '#ui/foundation/cache/roster-query.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { discoveredSessionHistoryQuery, sessionIdentityKey } from './conversations.ts'
import { createListAppearanceWatcher } from './list-appearance.ts'
import { missingSessionPlace } from './missing-place.ts'
import { quotedBlockLines } from '../uncalled/quoted-block.ts'

const session = (id: string, label = id) => ({ id, label }) as SessionRecord

test('a session that changes while the list is read is newer than the list', async () => {
  const { events, emit } = createEventHub()
  const answer = Promise.withResolvers<SessionRecord[]>()
  const client = fakeClient({ events, agent: { listSessions: () => answer.promise } })
  const read = createPageQueryClient().fetchQuery(agentSessionsQuery(client))
  // The event has to fall between the start of the read and its answer. The answer still holds the
  // old label of `a`, so the expected list takes `a` from the event and `b` from the answer.
  emit('state-changed', session('a', 'changed'))
  answer.resolve([session('a'), session('b')])
  expect((await read).map(({ label }) => label)).toEqual(['changed', 'b'])
})

test('a new item of a list is reported once, and a list that nobody has read has none', () => {
  const queryClient = new QueryClient()
  const key = queryKeys.agentSessions()
  const watcher = createListAppearanceWatcher<SessionRecord>(queryClient, key)
  const heard: string[] = []
  const hear =
    (name: string) =>
    ({ id }: SessionRecord) =>
      void heard.push(`${name} ${id}`)
  // No list is cached yet and no launch key is given, so this call registers nothing and `early`
  // is never heard.
  watcher.watch(() => true, hear('early'))
  watcher.watch(({ id }) => id === 'b', hear('launch'), { byLaunchKey: true })
  queryClient.setQueryData(key, [session('a')])
  // `later` starts with `a` as known because the list is cached by now, while `launch` started
  // with an empty set. The second update below only renames `b`, whose id both already know, so it
  // adds nothing to `heard`.
  watcher.watch(() => true, hear('later'))
  for (const label of ['new', 'renamed']) queryClient.setQueryData(key, [session('a'), session('b', label)])
  expect(heard).toEqual(['launch b', 'later b'])
  watcher.dispose()
  expect(queryClient.getQueryCache().hasListeners()).toBe(false)
})

const stored = { version: 2, store: 's', family: 'f', filePath: '/c' } as const
// With a scope but no source, three nulls keep the places of version, store and family, so the
// scope can't be read as one of them.
test.each([
  { reference: {}, key: 'codex:abc' },
  { reference: { resumeSource: { version: 1, store: 's', family: 'f' } as const }, key: '["codex","abc",1,"s","f"]' },
  { reference: { resumeSource: stored }, key: '["codex","abc",2,"s","f","/c"]' },
  { reference: { conversationScope: 'x' }, key: '["codex","abc",null,null,null,"x"]' },
])('a conversation is known as $key', ({ reference, key }) =>
  expect(sessionIdentityKey({ adapterId: 'codex', sessionId: 'abc', ...reference })).toBe(key),
)

test('an older back end is named as the reason why a conversation has no preview', async () => {
  const refuse = vi.fn<() => Promise<never>>().mockRejectedValue(new CodedError('method_not_found', 'No such method'))
  const { agent } = fakeClient({ agent: { getQualifiedDiscoveredSessionHistory: refuse } })
  const query = discoveredSessionHistoryQuery(agent, { adapterId: 'a', sessionId: 's', accountId: 'work' })
  await expect(createPageQueryClient().fetchQuery(query)).rejects.toThrow('Update Orvane on the connected host')
})

const worktree = {
  kind: 'worktree',
  worktreeId: 'w',
  repo: { id: 'r', name: 'shop' },
  path: '/w',
  branch: 'fix',
  isMain: false,
  goneAt: 'now',
  reclaimedAt: 'now',
}
test.each([
  { name: 'a reclaimed worktree', resource: worktree, id: 'w', expected: { branch: 'fix', reclaimed: true } },
  { name: 'a worktree that is there', resource: { ...worktree, goneAt: null }, id: 'w', expected: undefined },
  {
    name: 'a folder that is gone',
    resource: { kind: 'folder', resourceId: 'f', path: '/f', onDisk: false },
    id: 'direct:f',
    expected: { kind: 'folder', path: '/f' },
  },
])('$name as the place of a session', ({ resource, id, expected }) => {
  const place = missingSessionPlace([resource as TaskResourceRecord], [{ id: 'r', path: '/r' }], id, 'r')
  // An empty pattern matches whatever object it is given, so this line alone would accept a place
  // where none is expected. The next one tells the two apart.
  expect(place ?? {}).toMatchObject(expected ?? {})
  expect(place === undefined).toBe(expected === undefined)
})

test('a quoted block is its lead, the lines that were quoted, and a fenced block that ends', () => {
  const lines = ['Comment on a.ts:', '> one', '> mine', '> two', '', '```ts', 'x', '```', 'after']
  // `> mine` at index 2 isn't in the quoted text, so it is skipped, and `after` lies beyond the
  // closing fence.
  expect(quotedBlockLines(lines, 0, '> one\n> two')).toEqual([0, 1, 3, 4, 5, 6, 7])
  // Without index 7 the fence never closes, so the blank line and the open block are left out too.
  expect(quotedBlockLines(lines.slice(0, 7), 0, '> one\n> two')).toEqual([0, 1, 3])
})
