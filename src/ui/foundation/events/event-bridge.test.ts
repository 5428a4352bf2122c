/*
 * Starts the event bridge on a real query cache with a fake client, fake session streams and a
 * visibility that the tests switch, then emits events and checks what is read again. `startPage`
 * builds the page and logs the calls to its streams; `observe` keeps a query on screen and counts
 * its reads. Tests call `settle` before they look at counts, since reads finish through promises.
 * The last two tests call the recovery functions without starting the bridge.
 */
import { QueryObserver, type QueryClient, type QueryKey } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionStreamFrame } from '#common/session/stream.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { createPageQueryClient } from '../cache/query-client.ts'
import { queryKeys } from '../cache/query-keys.ts'
import { createEventHub } from '../client/event-hub.ts'
import { applyEventBridgeRecovery, startEventBridge } from './event-bridge.ts'
import { collectDroppedEventRecovery } from './lost-events.ts'
import type { SessionStreams } from './session-streams.ts'

/** A page whose reads answer with how often they were made. */
function startPage({ receiving = [] as string[], visible = true } = {}) {
  const queryClient = createPageQueryClient()
  const { events, emit } = createEventHub()
  const onVisible = new Set<() => void>()
  const page = { visible, log: [] as string[] }
  const streams: SessionStreams = {
    start: () => {},
    isReceiving: (id) => receiving.includes(id),
    // `push` returns the new length, so `applied` is true for each frame and `afterApplied` gets
    // its turn.
    receiveFrame: (_, { seq }) => ({ applied: page.log.push(`frame ${seq}`) > 0 }),
    afterApplied: (_, id, chunk) => void page.log.push(`applied ${id} ${chunk}`),
    forgetHistory: (id) => void page.log.push(`forget ${id}`),
    resetSession: (id) => void page.log.push(`reset ${id}`),
    createEmpty: () => 'empty',
    canResume: (state) => state !== 'unusable',
    readAfterResume: async (_, __, id) => page.log.push(`resume ${id}`),
    questionResolved: (_queryClient, _sessionId, { requestId }) => void page.log.push(`resolved ${requestId}`),
  }
  const client = fakeClient({ events, sessionStreams: {} })
  startEventBridge({
    slots: [],
    client,
    queryClient,
    streams,
    visibility: {
      // Asked anew at each call: tests hide the page by setting `visible` on this same object,
      // which `startPage` returns.
      isVisible: () => page.visible,
      onVisible(listener) {
        onVisible.add(listener)
        return () => onVisible.delete(listener)
      },
    },
  })
  return Object.assign(page, {
    queryClient,
    emit,
    show() {
      // Set before the listeners run, so that one which asks `isVisible` gets true.
      page.visible = true
      for (const listener of onVisible) listener()
    },
  })
}

/** Reads a key as a component would; answers how often that happened. */
async function observe(queryClient: QueryClient, queryKey: QueryKey, answer?: unknown): Promise<() => number> {
  let reads = 0
  const queryFn = () => {
    reads++
    // Without an `answer` the data is the number of the read, so the cached value tells which read
    // it came from.
    return answer ?? reads
  }
  // Subscribing starts the first read, so a count of 1 means that no event has caused another.
  new QueryObserver(queryClient, { queryKey, queryFn }).subscribe(() => {})
  await settle()
  return () => reads
}
/** All that follows from promises alone has happened by the next turn. */
const settle = () => new Promise((resolve) => setTimeout(resolve))

test('an event without a handler makes the page read what the catalogue names, and nothing else', async () => {
  const { queryClient, emit } = startPage()
  const repos = await observe(queryClient, queryKeys.repos())
  const remotes = await observe(queryClient, queryKeys.gitRemotes('/a'))
  const projects = await observe(queryClient, queryKeys.projects())
  emit('repos-changed', [])
  await settle()
  expect([repos(), remotes(), projects()]).toEqual([2, 2, 1])
})

test('the commands of a repository and the folders in force follow the settings that hold them', async () => {
  const { queryClient, emit } = startPage()
  const commands = await observe(queryClient, queryKeys.repoCommands('shop'))
  const root = await observe(queryClient, queryKeys.defaultRoot('worktrees'))
  emit('settings-changed', [])
  await settle()
  expect([commands(), root()]).toEqual([2, 2])
})

test('a hidden page reads once when it is seen again, however much happened', async () => {
  const page = startPage({ visible: false })
  const runs = await observe(page.queryClient, queryKeys.automationRuns())
  const status = await observe(page.queryClient, queryKeys.gitStatus('/a'))
  for (let change = 0; change < 3; change++) {
    page.emit('automation-runs-changed', {})
    page.emit('git-changed', { repoPath: '/a', scopes: ['all'] })
  }
  await settle()
  // Three changes to each key have come in, but nothing is read while the page is hidden. The
  // first `show` makes one read for each key, not three, and the second finds nothing left to do.
  expect([runs(), status()]).toEqual([1, 1])
  page.show()
  await settle()
  expect([runs(), status()]).toEqual([2, 2])
  page.show()
  await settle()
  expect(runs()).toBe(2)
})

test('what changes while a slow read is under way is read once that has ended, also by a page that is hidden by then', async () => {
  const page = startPage()
  const queryKey = queryKeys.taskSessions('t')
  const answers: (() => void)[] = []
  // A read stays open until its function in `answers` is called, so the length tells how many
  // reads have started.
  const queryFn = () => new Promise((answer) => answers.push(() => answer(answers.length)))
  new QueryObserver(page.queryClient, { queryKey, queryFn }).subscribe(() => {})
  const answer = async () => {
    answers.at(-1)!()
    await settle()
  }
  await answer()
  // The first change starts read 2. The other two come while it is under way and share read 3,
  // which starts when read 2 has ended.
  for (let change = 0; change < 3; change++) page.emit('sessions-changed', [])
  expect(answers).toHaveLength(2)
  await answer()
  expect(answers).toHaveLength(3)
  // This change comes during read 3. The page is hidden when that ends, so read 4 waits for
  // `show`, which starts it before it returns.
  page.emit('sessions-changed', [])
  page.visible = false
  await answer()
  expect(answers).toHaveLength(3)
  page.show()
  expect(answers).toHaveLength(4)
  await answer()
  expect(answers).toHaveLength(4)
})

test('the session list follows each session, and a running session ends what its launch had to show', () => {
  const { queryClient, emit } = startPage()
  const session = {
    id: 's',
    taskId: 't',
    worktreeId: 'w',
    adapterId: 'a',
    accountId: null,
    label: 'one',
  } as SessionRecord
  const failure = { worktreeId: 'w', adapterId: 'a' }
  queryClient.setQueryData(queryKeys.taskSessionSpawnFailure('t'), failure)
  // The worktree and adapter are the same as for 't', so this failure stays only if the clearing
  // goes by task.
  queryClient.setQueryData(queryKeys.taskSessionSpawnFailure('other'), failure)
  queryClient.setQueryData(queryKeys.taskLaunchPhase('t'), 'starting')
  emit('sessions-changed', [session])
  emit('state-changed', { ...session, label: 'two' })
  emit('state-changed', { ...session, id: 'unlisted' })
  // A state change replaces the listed session with the same id; 'unlisted' has no place in the
  // list and isn't added.
  expect(queryClient.getQueryData(queryKeys.agentSessions())).toEqual([{ ...session, label: 'two' }])
  expect(queryClient.getQueryData(queryKeys.taskSessionSpawnFailure('t'))).toBeNull()
  expect(queryClient.getQueryData(queryKeys.taskSessionSpawnFailure('other'))).toEqual(failure)
  expect(queryClient.getQueryData(queryKeys.taskLaunchPhase('t'))).toBeNull()
})

test.each([
  ['tunnel-state-changed', queryKeys.tunnelState(), { status: 'connected' }],
  ['ai-triggers-changed', queryKeys.aiTriggers(), { triggers: ['new'] }],
  ['transcript-search-changed', queryKeys.transcriptSearchStatus(), { backfill: { running: false } }],
] as const)('what %s brings is not replaced by an older read', async (name, queryKey, payload) => {
  const { queryClient, emit } = startPage()
  const reads: ((answer: unknown) => void)[] = []
  const queryFn = () => new Promise((answer) => reads.push(answer))
  new QueryObserver(queryClient, { queryKey, queryFn }).subscribe(() => {})
  // The first read is still open here, so its answer will arrive after the payload although it is
  // older.
  emit(name, payload as never)
  const pushed = queryClient.getQueryData(queryKey)
  reads[0]!('older')
  await settle()
  // Otherwise an event that stored nothing and stopped the read would pass the next check, with
  // undefined on both sides.
  expect(pushed).toBeDefined()
  expect(queryClient.getQueryData(queryKey)).toBe(pushed)
})

test('searches are read again each time that the index has grown by a step, and when it is complete', async () => {
  const { queryClient, emit } = startPage()
  const results = await observe(queryClient, queryKeys.sessionTranscriptMatches('s', 'text'))
  const reads: number[] = []
  for (const [sessionsDone, running] of [
    [9, true],
    [10, true],
    [11, true],
    [19, true],
    [20, true],
    [100, false],
  ] as const) {
    emit('transcript-search-changed', {
      available: true,
      activated: true,
      backfill: { running, sessionsDone, sessionsTotal: 100 },
    })
    await settle()
    reads.push(results())
  }
  // At 9 nothing new is read. Reaching 10 and 20 adds a read each, while 11 and 19 stay within the
  // same ten. The last event adds one with `running` false.
  expect(reads).toEqual([1, 2, 2, 2, 3, 4])
})

test('frames reach the transcripts that the page receives', () => {
  const page = startPage({ receiving: ['shown'] })
  const frame = { epoch: 'e', seq: 1, at: null }
  const chunk = { type: 'session_update', update: { sessionUpdate: 'agent_message_chunk' } }
  const resolved = { type: 'elicitation_resolved', requestId: 'q', outcome: 'answered' }
  for (const [sessionId, update] of [
    ['shown', chunk],
    ['other', chunk],
    ['other', resolved],
  ] as const) {
    page.emit('session-update', { ...frame, sessionId, update } as SessionStreamFrame)
  }
  // The chunk for 'other' is passed over because the page doesn't receive that session. A resolved
  // question is reported even so, and without going through `receiveFrame`.
  expect(page.log).toEqual(['frame 1', 'applied shown true', 'resolved q'])
})

test.each([
  { reason: 'reconnect', receiving: true, reads: 2, panels: 2, data: 2 },
  { reason: 'clear', receiving: true, reads: 1, panels: 1, data: 'empty' },
  { reason: 'clear', receiving: false, reads: 2, panels: 1, data: 2 },
  { reason: 'other', receiving: false, reads: 1, panels: 1, data: 1 },
])('a session reset ($reason, received: $receiving)', async ({ reason, receiving, reads, panels, data }) => {
  const page = startPage({ receiving: receiving ? ['s'] : [] })
  const stream = await observe(page.queryClient, queryKeys.sessionStream('s'))
  const panel = await observe(page.queryClient, queryKeys.subagentPanel('s', 'call'))
  page.emit('session-reset', { sessionId: 's', reason })
  await settle()
  expect(page.log).toEqual(['reset s', 'forget s'])
  // A reconnect reads both the stream and the panel again. A clear leaves the panel alone: a
  // received stream is set to the empty state without a read, and one that isn't received is read
  // again, so its data is 2. Another reason reads nothing, and the data of the first read stays.
  expect([stream(), panel(), page.queryClient.getQueryData(queryKeys.sessionStream('s'))]).toEqual([
    reads,
    panels,
    data,
  ])
})

test('after a lost connection everything on screen is read again, and transcripts are read on', async () => {
  const page = startPage({ receiving: ['kept', 'broken'] })
  const { queryClient } = page
  const reads = {
    kept: await observe(queryClient, queryKeys.sessionStream('kept')),
    broken: await observe(queryClient, queryKeys.sessionStream('broken'), 'unusable'),
    panel: await observe(queryClient, queryKeys.subagentPanel('kept', 'call')),
    sessions: await observe(queryClient, queryKeys.agentSessions(), []),
    // No event tells of its changes.
    role: await observe(queryClient, queryKeys.connectionRole()),
  }
  queryClient.setQueryData(queryKeys.userThemes(), 'not on screen')
  page.emit('reconnect')
  await settle()
  // 'kept' holds a state that `canResume` accepts, so it stays at its first read and is read on
  // through `readAfterResume`. 'broken' holds 'unusable' and must be read from the start.
  expect(Object.entries(reads).map(([name, count]) => `${name} ${count()}`)).toEqual([
    'kept 1',
    'broken 2',
    'panel 2',
    'sessions 2',
    'role 2',
  ])
  expect(page.log).toEqual(['resume kept'])
  // Nothing observes the themes, so they are marked as out of date but not read now.
  expect(queryClient.getQueryState(queryKeys.userThemes())?.isInvalidated).toBe(true)
})

test('the list of all issues that was brought up to date in another way is left alone', () => {
  const queryClient = createPageQueryClient()
  const keys = [queryKeys.allVisibleIssues(), queryKeys.allIssues()]
  for (const key of keys) queryClient.setQueryData(key, [])
  const client = fakeClient({})
  applyEventBridgeRecovery({
    client,
    queryClient,
    // This does nothing, so the invalidation checked below comes from the recovery itself and not
    // from a lost event.
    applyLost: () => {},
    lost: [],
    resumeStreams: false,
    allVisibleCovered: true,
  })
  // `allVisibleCovered` spares the one list that it names; the other list of issues is still
  // marked as out of date.
  expect(keys.map((key) => queryClient.getQueryState(key)?.isInvalidated)).toEqual([false, true])
})

test('of two lost events that name one family the stronger operation is done', () => {
  // Each family comes once, although two events were lost, and 'refetch-all' wins over
  // 'refetch-active' where both are asked for. A name that the catalogue doesn't have adds nothing
  // and doesn't throw.
  expect(collectDroppedEventRecovery(['adapters-changed', 'adapter-updates-changed', 'no-such-event'])).toEqual([
    { family: 'agentAdapters', operation: 'refetch-all' },
    { family: 'adapterUpdates', operation: 'refetch-all' },
    { family: 'adapterBinaries', operation: 'refetch-active' },
    { family: 'mcpServers', operation: 'refetch-active' },
  ])
  const all = collectDroppedEventRecovery('all')
  // With every event lost, these four families are still read again only where they are on screen.
  // They are sorted because their order isn't what is tested.
  expect(
    all
      .filter(({ operation }) => operation === 'refetch-active')
      .map(({ family }) => family)
      .toSorted(),
  ).toEqual(['gitStatus', 'reviewItems', 'taskContext', 'worktreeSignals'])
  expect(all).toContainEqual({ family: 'repos', operation: 'refetch-all' })
})
