import { onTestFinished, expect, test, vi } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createIssueCarryForward } from '../data/backend/carry-forward.ts'
import type { TargetOutcome } from '../data/backend/read-targets.ts'
import { createReadBatchTracker } from './read-batches.ts'
import { refuseIssueCount, refuseIssueSearch } from '../data/search/criteria.ts'
import { sumCounts } from '../data/search/routes.ts'
import { buildRepositorySlots } from '../data/search/slot-pages.ts'
import { createObservedPullRequestWarnings } from '../data/cadence/observed-warnings.ts'
import { createPacedPageReads } from '../data/cadence/paced-page-reads.ts'
import { createRequestCounter } from '../data/cadence/pacing.ts'
import { createRepositoryReadCadence } from '../data/cadence/repository-cadence.ts'

const { logger: log } = createRecordingLogger()
const target = { providerId: 'bitbucket', integrationId: 'bitbucket', connectionId: 'c' } as const
const repositories = (length: number) =>
  Array.from({ length }, (_, index) => ({ owner: 'acme', name: `app-${index}`, host: '', url: '' }))

test('a repository is read when it is due, later after each failure, and keeps its rows meanwhile', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const cadence = createRepositoryReadCadence({ kind: 'pr', lane: 'repo', log })
  let [reads, outcome] = [0, 'ok' as TargetOutcome]
  const read = (minutesLater: number, length = 1) => {
    vi.setSystemTime(Date.now() + minutesLater * 60_000)
    return cadence.read(target, {
      force: false,
      mustWait: () => false,
      listRepos: async () => repositories(length),
      async readRepository({ name }) {
        reads++
        return { items: outcome === 'ok' ? [{ url: name, updatedDate: new Date() }] : [], warnings: [], outcome }
      },
    })
  }
  await Promise.all([read(0), read(0)])
  expect([(await read(4)).carried.length, reads]).toEqual([1, 1])
  outcome = 'failed'
  for (const minutes of [1, 5, 10])
    expect(await read(minutes)).toMatchObject({ outcome: 'failed', carried: { length: 1 } })
  await read(19)
  expect(reads).toBe(4)
  outcome = 'ok'
  expect(await read(1, 30)).toMatchObject({ items: { length: 24 }, pending: 6 })
})

test('a page that takes many requests is served again, unless it is the first that is degraded', async () => {
  const counter = createRequestCounter()
  const paced = createPacedPageReads<string>(counter, {
    throttled: () => false,
    keepable: () => true,
    degraded: (text) => text.startsWith('gap'),
  })
  const read = (answer: string, force = false, requests = 10) =>
    paced.read({ slot: 's', page: requests }, 'bitbucket', force, async () => {
      for (let sent = 0; sent < requests; sent++) counter.noteRequest()
      return answer
    })
  expect([await read('a'), await read('b'), await read('gap 1', true), await read('gap 2'), await read('c')]).toEqual([
    'a',
    'a',
    'gap 1',
    'gap 2',
    'gap 2',
  ])
  expect([await read('a', false, 2), await read('b', false, 2)]).toEqual(['a', 'b'])
})

test('warnings of a retired read and of sign-ins are not observed', () => {
  const onChange = vi.fn<(warnings: unknown[]) => void>()
  const observed = createObservedPullRequestWarnings(onChange)
  const warning = { providerId: 'gitlab', message: 'Down', isAuth: false } as const
  const read = observed.beginRead()
  observed.retireReads(['github'])
  observed.recordFull(read, [warning, { ...warning, providerId: 'github' }, { ...warning, kind: 'auth' }])
  expect(onChange.mock.calls).toEqual([[[warning]]])
})

test('the carry-forward store keeps the newest keys, and nothing of a read from before a write', () => {
  const store = createIssueCarryForward({ log, maxEntries: 2 })
  for (const key of 'ABAC') store.record(key, [], 0, 'gitlab')
  store.clearProvider('github')
  store.record('D', [], 0, 'github')
  expect(['A', 'B', 'C', 'D'].filter((key) => store.recall(key))).toEqual(['A', 'C'])
})

test('a batch is good only when each of its reads was', () => {
  const tracker = createReadBatchTracker(() => 1)
  const [first, second] = [tracker.begin(['github']), tracker.begin(['gitlab'])]
  expect([first(false, []), second(true, ['gitlab']), tracker.begin(['github'])(true, ['github'])]).toEqual([
    false,
    false,
    true,
  ])
})

test('repositories are cut into slots of a hundred, and a count that one connection lacks has no sum', () => {
  expect(
    buildRepositorySlots([{ ...target, repos: repositories(250) }], () => false).map(({ repos }) => repos?.length),
  ).toEqual([100, 100, 50])
  const counts = ['a', 'b'].map((key) => ({ key, count: 2, exceedsProviderLimit: false }))
  expect(
    sumCounts([
      { keys: ['a', 'b'], counts },
      { keys: ['a'], counts: [] },
    ]).map(({ count }) => count),
  ).toEqual([undefined, 2])
})

test.each([
  [refuseIssueSearch('jira', { org: 'a' }), 'this provider has no filtered issue search'],
  [refuseIssueSearch('github', { criteria: { relationships: ['unassigned'] } }), 'names no repositories'],
  [
    refuseIssueSearch('gitlab', { criteria: { relationships: ['mentioned'], withoutLinkedPullRequest: true } }),
    ': relationship:mentioned, withoutLinkedPullRequest',
  ],
  [refuseIssueCount('github', [{ key: 'a', org: 'o' }, { key: 'a' }]), "duplicate scope key 'a'"],
  [
    refuseIssueCount('github', [{ key: 'a', criteria: { relationships: ['assigned', 'authored'] } }]),
    'more than one relationship',
  ],
])('a search is refused with "%s"', (refusal, text) => {
  expect(refusal).toContain(text)
})
