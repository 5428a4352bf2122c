import { afterEach, expect, test, vi } from 'vitest'
import { classifyGitDirChange } from '../git-dir-changes.ts'
import { FileSystemGate } from './file-system-gate.ts'
import { RacyReadings } from './racy-readings.ts'
import { StatBatcher } from './stat-batcher.ts'

// Without this, faked time would carry over into the next test.
afterEach(() => void vi.useRealTimers())

test.each([
  ['refs/heads/topic.lock', undefined],
  ['refs/stash.lock', ['stash']],
  ['reftable/tables.list', ['heads', 'remotes', 'tags', 'stash']],
  ['worktrees/abc/HEAD', ['worktrees', 'worktreeHead']],
  ['worktrees/abc/index', undefined],
  ['worktrees/', undefined],
  ['rebase-merge/git-rebase-todo', undefined],
  ['rebase-merge/done', ['rebase', 'pausedOp']],
  ['qm/config', ['qmConfig']],
  ['index.lock', undefined],
])('a change of %s means %j', (path, changes) => {
  expect(classifyGitDirChange(path)).toEqual(changes)
})

test('calls that hang on one drive leave a thread to the others', async () => {
  vi.useFakeTimers()
  const gate = new FileSystemGate(100, 3)
  // Two of the five start and hang; with the call on `disk` that makes three calls in all.
  for (let n = 0; n < 5; n++) void gate.run('dead drive', () => new Promise(() => {}))
  vi.advanceTimersByTime(100)
  expect([await gate.run('disk', async () => 'read'), gate.stuckCalls, gate.calls]).toEqual(['read', 2, 3])
})

// Both reads fall into one turn and so into one batch: no answers for two paths makes it throw,
// and each path is then read singly.
test('a batch with the wrong number of answers falls back to single reads', async () => {
  const batcher = new StatBatcher(new FileSystemGate(1000, 3), {
    statMany: async () => [],
    stat: async () => 'missing',
  })
  expect(await Promise.all([batcher.read('key', 'a'), batcher.read('key', 'b')])).toEqual(['missing', 'missing'])
  expect(batcher.failedBatches).toBe(1)
})

test('a recent time in whole seconds is not trusted for a while, even from a clock that is ahead', () => {
  let now = 10_000
  const readings = new RacyReadings(() => now)
  const look = () => [10_000.5, 10_000, 90_000].map((mtime) => readings.isRacy({ mtime, size: 1 }, String(mtime)))
  // 10,000.5 is no whole second, so it is settled at once. 90,000 lies ahead of the clock and
  // counts from this first look, so 3000 ms later it is past the window of 2500.
  expect(look()).toEqual([false, true, true])
  now += 3000
  expect(look()).toEqual([false, false, false])
})
