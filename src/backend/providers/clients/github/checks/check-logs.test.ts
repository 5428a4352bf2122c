/*
 * Runs the log reading against a simulated GitHub, and the bounded reader against a bare stream.
 * Most cases go through `readLogs`, which adds checks to one pull request and answers an outcome
 * for each log it asked for. The cases cover the kinds of checks, ranges in the storage, failures
 * and the size bound.
 */
import { expect, test } from 'vitest'
import type { GitHubCheck } from '#test/kit/hosts/github/github-records.ts'
import { toGitHubCheckRuns, parseCheckRunId } from '../model/check-runs.ts'
import { inApp, outcomesOf, startGitHub, type TestGitHub } from '../testing/test-github.ts'
import { tailBytes } from './check-logs.ts'
import { readBoundedTail } from './log-tail.ts'

/**
 * Reads logs in the same way as a page does: first the checks of the pull request, then their logs by the checks' ids.
 */
async function readLogs({ api, call, github }: TestGitHub, checks: Partial<GitHubCheck>[], tailLines: number) {
  // `inApp(1)` below reads this pull request, so the world must be a fresh one.
  const found = github.addPullRequest('acme/app')
  for (const check of checks) github.addCheck(found, check)
  const [read] = await api.getPullRequestsBatch(call, [inApp(1)], { checkRuns: true })
  const contexts = read?.status === 'fulfilled' ? read.value?.checkRuns : undefined
  const refs = contexts ? toGitHubCheckRuns(contexts).flatMap(({ id }) => parseCheckRunId(id) ?? []) : []
  return outcomesOf(
    await api.getCheckRunLogs(
      call,
      refs.map((ref) => ({ owner: 'acme', repo: 'app', ref })),
      tailLines,
    ),
  )
}

test('each kind of check answers the end of its log, or that it has none', async () => {
  await using world = await startGitHub()
  const none = { unavailable: 'no-log' }
  const checks: Partial<GitHubCheck>[] = [
    { kind: 'status' },
    { log: 'one\r\ntwo\r\nthree\r\n' },
    { kind: 'run', log: 'only line' },
    { log: '' },
    { log: null },
    { kind: 'run' },
  ]

  // With two lines asked for, the three-line log loses `one` and counts as truncated, and its CRLF
  // line ends come back as plain line feeds.
  expect(await readLogs(world, checks, 2)).toEqual([
    none,
    { log: { text: 'two\nthree', lineCount: 2, truncated: true, source: 'actions-job' } },
    { log: { text: 'only line', lineCount: 1, truncated: false, source: 'check-run-output' } },
    none,
    none,
    none,
  ])
})

test.each([false, true])(
  'a long log loses its cut first line (the storage ignores ranges: %s)',
  async (ignoresRange) => {
    await using world = await startGitHub()
    world.github.storageIgnoresRange = ignoresRange
    // `é` takes two bytes, so the log has 2097163 bytes and its tail starts at byte 1835019, an
    // odd offset inside a character of the first line. That partial line must not show.
    const log = `${'é'.repeat(tailBytes * 4)}\nthe error\n`

    expect(await readLogs(world, [{ log }], 100)).toMatchObject([{ log: { text: 'the error', truncated: true } }])
    const ranges = world.hosts.requestsTo('logs.github.com').map(({ headers }) => headers.range)
    // The one-byte request tells the size, and the second asks for the tail. A storage that
    // ignores ranges sends the whole log at once, so no second request follows.
    expect(ranges).toEqual(ignoresRange ? ['bytes=0-0'] : ['bytes=0-0', `bytes=${Buffer.byteLength(log) - tailBytes}-`])
  },
)

test('a failing log costs only its own check, and is no failure while the job runs', async () => {
  await using world = await startGitHub()
  // Only the log addresses fail. The job itself can still be read, which tells a finished job from
  // a running one, and the output of the `run` check doesn't come from a log address.
  world.hosts.intercept(({ url }) => url.pathname.endsWith('/logs'), { status: 500 })

  const logs = await readLogs(world, [{ log: 'x' }, { conclusion: null }, { kind: 'run', log: 'fine' }], 5)

  expect(logs).toMatchObject(['ProviderFetchError', { unavailable: 'no-log' }, { log: { text: 'fine' } }])
  expect(world.hosts.notices).toEqual([])
})

test('a stream beyond the bound is given up', async () => {
  let isCancelled = false
  const endless = new ReadableStream<Uint8Array>({
    pull: (controller) => controller.enqueue(new Uint8Array(10)),
    cancel: () => void (isCancelled = true),
  })
  // The stream never closes, so only the bound of 100 bytes can end the read, which ten chunks of
  // 10 bytes reach.
  expect(await readBoundedTail(endless, 15, 100)).toBeUndefined()
  expect(isCancelled).toBe(true)
})
