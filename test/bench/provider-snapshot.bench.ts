/*
 * Measures what the snapshot of open pull requests costs in memory work alone, with sweeps and
 * storage that answer at once. One row compares pages of a large snapshot with pages of a small
 * one, which shows whether the cost of a page grows with the total. The other compares a forced
 * refresh that brings the same rows with serializing as many. Each snapshot is read once before it
 * is timed, so the first load stays out of the figures.
 */
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { emptySnapshot } from '#backend/providers/data/backend/pull-request-snapshot.ts'
import { createReadTiming } from '#backend/providers/data/backend/timing.ts'
import { createOpenSnapshot } from '#backend/providers/data/reads/open-snapshot.ts'
import { createReadCache } from '#backend/providers/data/reads/read-cache.ts'
import { createCredentialScopedStore } from '#backend/providers/data/records/credential-store.ts'
import type { ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { Bench } from './bench.ts'

/**
 * Everything but `capturedAt` and `captureId` follows from the index, so two calls of the same
 * length give rows that differ in those two fields at most.
 */
const makeRows = (length: number): ProviderPullRequestRow[] =>
  Array.from({ length }, (_, number) => ({
    providerId: 'github',
    pullRequest: {
      capturedAt: Date.now(),
      captureId: crypto.randomUUID(),
      id: `PR_${number}`,
      number,
      url: `https://github.com/acme/app/pull/${number}`,
      title: `Change ${number}`,
      description: 'What it does, and why. '.repeat(10),
      state: 'open',
      repoName: 'app',
      repoOwner: 'acme',
      timestampCreatedAt: '2026-01-01T00:00:00.000Z',
      merged: false,
      draft: false,
      headBranch: `topic-${number}`,
      author: { username: 'ada' },
      reviewers: [{ username: 'grace', state: 'requested' }],
    },
  }))

/** The snapshot over sweeps that cost nothing. Each has the same rows, as another read captured them. */
async function warmSnapshot(length: number) {
  const { logger: log } = createRecordingLogger()
  const reads = [makeRows(length), makeRows(length)]
  // `reverse` swaps the two sets in place, so sweeps alternate: the first answers with the second
  // set, the next with the first. A refresh therefore never gets the objects of the sweep before
  // it, and can't tell by identity that nothing has changed.
  const sweep = async () => ({ ...emptySnapshot, pullRequests: reads.reverse()[0]! })
  const snapshot = createOpenSnapshot({
    backend: { sweepPullRequests: sweep, listPullRequestsForProviders: sweep },
    cache: createReadCache(() => 0),
    store: createCredentialScopedStore({
      credential: () => ({ id: 'local', tenure: 0 }),
      // Nothing is found in the store and writes are dropped, so no rows can come from there.
      read: () => null,
      write() {},
    }),
    events: new BackendEventEmitter({ logger: log }),
    timing: createReadTiming(log),
    log,
    listTargets: async () => [],
    onLostRow() {},
    onAccepted() {},
    onWarnings() {},
  })
  await snapshot.read()
  return snapshot
}

/** The fastest round is the one that the rest of the machine disturbed least. */
async function fastest(calls: number, sides: Record<'ours' | 'yardstick', () => Promise<unknown>>) {
  const best = { ours: Infinity, yardstick: Infinity }
  for (let round = 0; round < 15; round++) {
    for (const side of ['ours', 'yardstick'] as const) {
      const start = performance.now()
      // The calls run one after another and their sum is what counts: 50 ms for 1,000 calls means
      // 0.05 ms a page.
      for (let call = 0; call < calls; call++) await sides[side]()
      best[side] = Math.min(best[side], performance.now() - start)
    }
  }
  return best
}

const bench: Bench = async () => {
  // The third set is for the serializing side alone; the snapshots hold sets of their own.
  const [large, small, rows] = [await warmSnapshot(5000), await warmSnapshot(50), makeRows(5000)]
  return [
    {
      what: '1,000 pages of 30 from a warm snapshot of 5,000 pull requests, against one of 50',
      ...(await fastest(1000, { ours: () => large.readPage(1), yardstick: () => small.readPage(1) })),
      unit: 'ms',
      wanted: { atMost: 1.5 },
    },
    {
      what: 'accepting an unchanged sweep of 5,000 rows, against JSON.stringify of them',
      ...(await fastest(1, {
        // A single call a round is enough here, since it goes through all 5,000 rows.
        ours: () => large.read({ forceRefresh: true }),
        yardstick: async () => JSON.stringify(rows),
      })),
      unit: 'ms',
      wanted: { atMost: 5 },
    },
  ]
}

export default bench
