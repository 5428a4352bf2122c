/*
 * Checks which parts of a finished run reach its answer: the commits of a run with a result, and
 * the reasons for files left unresolved.
 */
import { expect, test } from 'vitest'
import { toSyncRunResult, type FinishedSyncRun } from './sync-answers.ts'

const run: FinishedSyncRun = {
  status: 'prepared',
  applied: false,
  operation: 'rebase',
  onto: 'origin/main',
  refs: { backup: 'old' },
  resultSha: 'new',
  summary: { confidence: 100 },
  resolutions: [],
  errors: [],
}

test('only a run with a result names its commits, and a failed one says why each file is left', () => {
  expect(toSyncRunResult(run)).toMatchObject({ target: 'origin/main', resultSha: 'new', previousSha: 'old' })
  expect(toSyncRunResult(run)).not.toHaveProperty('unresolvedFiles')

  // The first error gives `errorReason`, whatever its phase. The fetch error names `x` but isn't
  // about resolving, and the second error names no file, so neither is listed. The code of `c`
  // outweighs its message, which becomes a detail.
  const failed = toSyncRunResult({
    ...run,
    status: 'failed',
    errors: [
      { phase: 'fetch', file: 'x', message: 'offline' },
      { phase: 'resolution', message: 'no file' },
      { phase: 'resolution', file: 'a', code: 'parse-failed', message: 'bad' },
      { phase: 'resolution', file: 'b', message: 'no-markers' },
      { phase: 'resolution', file: 'c', code: 'other', message: 'unmergeable' },
    ],
  })
  expect(failed).not.toHaveProperty('resultSha')
  expect([failed.errorReason, failed.unresolvedFiles]).toEqual([
    'offline',
    [
      { file: 'a', reason: 'unreadable' },
      { file: 'b', reason: 'no-markers' },
      { file: 'c', reason: 'unresolved', detail: 'unmergeable' },
    ],
  ])
})
