/*
 * Checks the rules of failed and incomplete reads by their visible results: how long a lookup is
 * held back, how a failure is classified and worded, and how warnings of several pages merge. The
 * last test covers the provenance stamps on results. Times are passed in as arguments, so no test
 * waits or needs a fake clock.
 */
import { expect, test } from 'vitest'
import { readProvenanceOf, stampReadProvenance } from '../models/read-provenance.ts'
import { FailureBackoff } from './failure-backoff.ts'
import { providerFailureMessage } from './failure-message.ts'
import { classifyReadFailure, completenessWarnings } from './integration-warnings.ts'
import { mergeCompleteness } from './merge-completeness.ts'
import type { ProviderReadMetadata } from './read-metadata.ts'

test('a backoff doubles, ignores failures while it holds, and starts anew once stale', () => {
  const backoff = new FailureBackoff()
  const fail = (second: number, until = 0) => backoff.fail('key', second * 1000, until * 1000) / 1000
  // The second failure falls within the hold and leaves it at 30. The third counts as number two:
  // 31 + 60 = 91. The fourth takes the named end, 400. At 1000 that hold has been over for 600
  // seconds, so the count restarts: 1000 + 30.
  expect([fail(0), fail(10), fail(31), fail(100, 400), fail(1000)]).toEqual([30, 30, 91, 400, 1030])
})

test.each([
  { message: 'GitLab request failed: (410) Gone.', kind: 'not-found' },
  { message: 'status 403: API rate limit exceeded', kind: 'rate-limit' },
  { message: 'status 403', kind: 'auth' },
  { message: 'issue 404 has no title', kind: 'other' },
])('"$message" is $kind', ({ message, kind }) => {
  expect(classifyReadFailure({ kind: 'provider', message })).toBe(kind)
})

test('items skipped on two pages make one warning, and no failed request', () => {
  const page = (key: string): ProviderReadMetadata => ({
    completeness: 'partial',
    failures: [
      { kind: 'provider', message: `Skipped ${key}`, skippedItems: { keys: [key], total: 1, complete: true } },
    ],
  })
  // The messages differ, yet the failures fold into one because the message of skipped items is no
  // part of their identity. Passed on unmerged, they would make two warnings.
  const merged = mergeCompleteness(page('A-1'), page('A-2'), 'disjoint')
  expect(completenessWarnings('jira', undefined, undefined, merged)).toMatchObject({
    warnings: [{ kind: 'unreadable-items', unreadableItems: { keys: ['A-1', 'A-2'] } }],
    fetchFailed: true,
    requestFailed: false,
  })
})

test('a page is never shown as a message', () => {
  const error = Object.assign(new Error('<!DOCTYPE html><p>Bad gateway'), { response: { status: 502 } })
  expect(providerFailureMessage(error)).toBe('Provider request failed with status 502.')
})

test('the first stamp wins, reaches frozen objects, survives a spread and stays out of JSON', () => {
  const first = { capturedAt: 1, captureId: 'first' }
  const result = stampReadProvenance({ frozen: Object.freeze({}), later: [] as object[] }, first)
  result.later.push({})
  stampReadProvenance(result, { capturedAt: 2, captureId: 'second' })
  // The object pushed between the two stamps is the only one to carry the second.
  expect([{ ...result }, result.frozen, result.later[0]].map((each) => readProvenanceOf(each)?.capturedAt)).toEqual([
    1, 1, 2,
  ])
  expect(JSON.stringify(result)).toBe('{"frozen":{},"later":[{}]}')
})
