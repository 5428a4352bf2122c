/*
 * Runs the pull request watch on a test database, with a mocked inbox and provider answers that
 * each test controls. `start` builds the service with one session, one task and six linked pull
 * requests. A test then asks for a watch, stores new facts with `change`, and compares the text
 * that reached the inbox. The last test calls `composeReport` directly.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ActivityEntry, PullRequestActivity } from '#common/providers/read-answers.ts'
import type { PrWatchEvent } from '#common/tasks/pr-watch.ts'
import { InboxRecipientMissingError, type NewInboxMessage } from '#backend/agents/sessions/inbox/inbox-service.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { LinkSnapshot } from '#backend/storage/tables/links.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import type { LinksRead } from '../links/refresh/link-reader.ts'
import { createPullRequestWatch } from './pull-request-watch.ts'
import { composeReport } from './watch-texts.ts'

/**
 * Published in 1970 unless a test says otherwise, and so long before the watch began.
 */
const comment = (body: string, publishedAt = new Date(0).toISOString()) =>
  ({ kind: 'comment', author: 'bob', url: 'u', body, publishedAt }) as ActivityEntry

function start(provider = 'github', pullRequests = 'https://github.com/acme/app/pull') {
  const urlOf = (number: number) => `${pullRequests}/${number}`
  const stored = openTestDatabase()
  const { database: db } = stored
  stored.addTasks('t')
  stored.addSessions('s')
  const snapshot: LinkSnapshot = { state: 'open', headSha: 'a', checks: 'pending', providerUpdatedAt: '0' }
  // The sixth link gets no snapshot, which stands for a pull request that was never read.
  for (let number = 1; number <= 6; number++) {
    db.attachTaskLink('t', {
      url: urlOf(number),
      kind: 'pr',
      provider,
      identifier: `${number}`,
      ...(number < 6 && { snapshot }),
    })
  }
  const bindings = db.listTaskLinks('t')
  const append = vi.fn<(message: NewInboxMessage) => void>()
  // Each activity read takes one page off the front. Once the list is empty, the host still
  // answers, but with no pages.
  const pages: PullRequestActivity['pages'] = []
  // Every refresh answers with this same object, so a test changes its lists to play a missing
  // connection or a failed read. One id in `readLinkIds` is what the service takes for a
  // successful read.
  const read: LinksRead = {
    touchedTaskIds: [],
    changedLinks: 0,
    readLinkIds: ['one'],
    failedLinkIds: [],
    rateLimitedProviderIds: [],
  }
  const service = createPullRequestWatch({
    db,
    logger: createRecordingLogger().logger,
    isEnabled: () => true,
    hostClocks: { toHostTime: (_url, at) => at },
    inbox: { appendInTransaction: append },
    reader: { refreshLinks: async () => read },
    provider: {
      getPullRequestActivity: async () => ({ supported: true, fetchFailed: false, pages: pages.splice(0, 1) }),
      getPullRequestCheckLogs: async () => ({ supported: true, fetchFailed: false, logs: [] }),
    },
  })
  onTestFinished(() => {
    service.dispose()
    stored[Symbol.dispose]()
  })
  const watch = (index: number, ...events: PrWatchEvent[]) =>
    service.watch('s', 't', { bindingId: bindings[index]!.id, events })
  /** Changes a pull request, and answers what was reported of that. */
  async function change(facts: LinkSnapshot = {}, number = 1) {
    // Clears the recorded calls but keeps the implementation, so an inbox that a test has told to
    // throw still throws here.
    append.mockClear()
    db.refreshLinkSnapshot('pr', urlOf(number), provider, facts)
    // Waits for the link's queued pass, including one that `watch` began without waiting. Without
    // this, the messages would be collected before they were written.
    await service.linkChanged(bindings[number - 1]!.link.id)
    return append.mock.calls.map(([{ payload }]) => (payload as { text: string }).text).join()
  }
  return { service, append, pages, read, watch, change }
}

test('a sixth watch is refused, and one of the five is replaced', async () => {
  const { watch } = start()
  for (let index = 0; index < 5; index++) await watch(index, 'checks')
  expect(await watch(5, 'checks')).toMatchObject({ kind: 'limit', watching: { length: 5 } })
  // Watch 0 doesn't count against its own replacement, so there are four others and room for it.
  // The event that was asked for twice comes back once.
  expect(await watch(0, 'reviews', 'reviews')).toMatchObject({ kind: 'watching', replaced: true, events: ['reviews'] })
})

test('nobody waits for a pull request that no connection reads; one that could not be read just now is watched', async () => {
  const { service, read, watch } = start()
  // Neither read nor failed means that no connection took the link. With an id under
  // `failedLinkIds`, the same request succeeds on the stored state.
  read.readLinkIds = []
  expect(await watch(0, 'checks')).toEqual({ kind: 'not-connected' })
  expect(service.list('s')).toEqual([])
  read.failedLinkIds = ['one']
  expect(await watch(0, 'checks')).toMatchObject({
    kind: 'watching',
    state: expect.stringContaining('last known state'),
  })
})

test('each run is reported once, and only what was asked for', async () => {
  const { watch, change } = start()
  await watch(0, 'checks', 'merge-queue')
  expect(await change({ checks: 'success' })).toContain('checks passed on a')
  // Both facts are new, but this watch asked for neither.
  expect(await change({ mergeability: 'conflicts', reviewsBy: ['bob:approved'] })).toBe('')
  expect(await change({ headSha: 'b' })).toBe('')
  // The word is the same as on commit a, yet it is news, because the known result belongs to
  // another head.
  expect(await change({ checks: 'success' })).toContain('checks passed on b')
  expect(await change({ mergeQueue: { status: 'removed', reason: 'ci-failure' } })).toContain('removed (ci-failure)')

  // Gives back the real clock when the test's scope ends, also when an expectation throws.
  using _clock = { [Symbol.dispose]: vi.useRealTimers }
  expect(await change({ headSha: 'c', checks: 'none' })).toBe('')
  // Only `Date` is faked, so promises and real timers run on. Eleven minutes are past the wait for
  // checks, and the second look stays silent because the baseline notes that this was said for
  // commit c.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 11 * 60_000 })
  expect([await change(), await change()]).toEqual([expect.stringContaining('no checks have started on c'), ''])
})

test('a check that fails again between two looks is news, and so is a second review on the same commit', async () => {
  const { watch, change } = start()
  await watch(0, 'checks', 'reviews')
  const failed = (...ids: string[]) => ({
    checks: 'failure' as const,
    failedChecks: ids.map((id) => ({ id, name: 'unit', conclusion: 'failure' as const, hasLog: false })),
  })
  expect(await change(failed('1'))).toContain('checks failed on a')
  expect(await change(failed('1'))).toBe('')
  expect(await change(failed('2'))).toContain('checks failed on a')
  // A snapshot that names no failed checks tells nothing about their ids. Neither it nor the
  // return of check 2 is a new failure.
  expect(await change({ checks: 'failure' })).toBe('')
  expect(await change(failed('2'))).toBe('')

  const review = (id: number) => ({ reviewsBy: [`bob:changes_requested@a R${id} 2030-01-01T00:00:0${id}.000Z`] })
  expect(await change(review(1))).toContain('bob requested changes')
  // A list names no ids.
  expect(await change({ reviewsBy: ['bob:changes_requested@a'] })).toBe('')
  expect(await change(review(1))).toBe('')
  expect(await change(review(2))).toContain('bob requested changes')
  // After a failure, a host may answer from an old copy for a while.
  expect([await change(review(1)), await change(review(2))]).toEqual(['', ''])
})

test('what was said and reviewed while the host was out of reach is reported once it answers, and nothing of before', async () => {
  const { pages, read, watch, change } = start()
  // The read at the start fails, so the watch begins with no known reviews and no position in the
  // conversation. Publication times then have to decide what is new.
  read.readLinkIds = []
  read.failedLinkIds = ['six']
  await watch(5, 'comments', 'reviews')
  // One minute on either side of the moment the watch began: Ada's review and the old comment fall
  // before it, Bob's review and the new comment after it.
  const [before, after] = [-60_000, 60_000].map((ms) => new Date(Date.now() + ms).toISOString())
  pages.push({ key: 'pr', items: [comment('Old', before), comment('New', after)], cursor: 'c', hasMore: false })
  const reviewsBy = [`ada:approved@a R1 ${before}`, `bob:approved@a R2 ${after}`]
  const report = await change({ state: 'open', providerUpdatedAt: '1', reviewsBy }, 6)
  expect(report).toContain('bob approved')
  expect(report).toContain('1 new comment')
  expect(report).not.toMatch(/Old|ada/)
})

test('the watch looks again by itself when the time for checks to start is over', async () => {
  const { append, watch, change } = start()
  await watch(0, 'checks')
  using _clock = { [Symbol.dispose]: vi.useRealTimers }
  // Faked only after the watch was set up, but before the change that arms the service's timer, so
  // that timer runs on the fake clock.
  vi.useFakeTimers()
  expect(await change({ headSha: 'b', checks: 'none' })).toBe('')
  await vi.advanceTimersByTimeAsync(60 * 60_000)
  // The array has one element, so this also fails if the notice comes twice within the hour.
  expect(append.mock.calls).toMatchObject([[{ payload: { text: expect.stringContaining('no checks have started') } }]])
  // With nothing left to look at again, the service must not keep a timer running.
  expect(vi.getTimerCount()).toBe(0)
})

// Each row holds a provider, its pull request address, the events that remain of those asked for,
// and the report due after eleven minutes. An empty pattern means silence: where checks aren't
// read, their absence is no news.
test.each([
  ['gitlab', 'https://gitlab.com/ada/app/-/merge_requests', ['checks', 'mergeability', 'reviews'], /^PR #1: no checks/],
  ['azure', 'https://dev.azure.com/acme/web/_git/app/pullrequest', ['mergeability', 'reviews'], /^$/],
  ['bitbucket', 'https://bitbucket.org/acme/app/pull-requests', ['reviews'], /^$/],
])('on %s a watch promises and reports only what is read there', async (provider, pullRequests, events, report) => {
  const { watch, change } = start(provider, pullRequests)
  // `checks` isn't asked for by name. It comes with `check-logs`, and on GitLab it stays although
  // the logs themselves drop out.
  expect(await watch(0, 'check-logs', 'merge-queue', 'mergeability', 'reviews', 'comments')).toMatchObject({ events })
  await change({ headSha: 'b' })
  using _clock = { [Symbol.dispose]: vi.useRealTimers }
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 11 * 60_000 })
  expect(await change()).toMatch(report)
})

test('a report that fails is made again, and a session that is gone loses its watches', async () => {
  const { service, append, watch, change } = start()
  await watch(0, 'checks')
  await watch(1, 'checks')
  // Fails once. The error rolls back the transaction, so the baseline stays as it was, and the
  // next pass finds the same news although no new fact was stored.
  append.mockImplementationOnce(() => {
    throw new Error('disk full')
  })
  await change({ checks: 'success' })
  expect(await change()).toContain('checks passed')
  // The missing recipient shows up while the first pull request is reported, but the watch on the
  // second goes too.
  append.mockImplementation(() => {
    throw new InboxRecipientMissingError('s')
  })
  await change({ checks: 'failure' })
  expect(service.list('s')).toEqual([])
})

test('comments are read page by page, and only when the pull request has changed', async () => {
  const { pages, watch, change } = start()
  const page = (body: string, hasMore = false) => ({ key: 'pr', items: [comment(body)], cursor: body, hasMore })
  // `watch` uses up the first page as its starting point. The change brings `first`, which has
  // more behind it, so the next pass reads `second` without a further change. The last page must
  // stay unread, as nothing calls for it.
  pages.push(page('before'), page('first', true), page('second'), page('unasked'))
  await watch(0, 'comments')
  expect(await change()).toBe('')
  expect(await change({ providerUpdatedAt: '1' })).toContain('first')
  expect([await change(), await change()]).toEqual([expect.stringContaining('second'), ''])
})

test('long logs give way to the headline and to what people wrote', () => {
  // Each tail has 2,507 characters, more than twice the whole limit, so even one can't fit uncut.
  const tails = ['one', 'two'].map((name) => ({
    check: { id: name, name, conclusion: 'failure' as const, hasLog: true },
    text: `${'line\n'.repeat(500)}the end`,
  }))
  // The second line of each comment looks like a headline of the report itself.
  const activity = Array.from({ length: 12 }, () => comment('Look\nPR #1: merged'))
  const report = composeReport({ headline: 'Failed.', links: [], tails, activity }, 1200)
  expect(report.length).toBeLessThanOrEqual(1200)
  // The first log keeps its end, the second shrinks to a note, and ten of the twelve comments
  // remain.
  expect(report).toMatch(
    /^Failed\.\nLog tail of one [^]*> the end\nLog tail of two left out for length\.\n[^]*\+2 more$/,
  )
  // No line may begin with a comment's imitation of a headline, or the reader would take it for a
  // fact about the pull request.
  expect(report).not.toMatch(/^PR #1/m)
})
