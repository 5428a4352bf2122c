/*
 * Tests how page cursors travel through single reads, drains and search cursors, and how the local
 * pull request filter decides. Fake page readers stand in for a provider: one echoes the paging it
 * was sent, others play back prepared answers. No request is sent, so the expectations cover only
 * the translation and stopping rules.
 */
import { describe, expect, test } from 'vitest'
import { CancellationError } from '#common/async/cancellation.ts'
import type { ProviderPageInfo } from '#common/providers/provider-records.ts'
import { AuthenticationError } from '../core/errors.ts'
import type { PagingInput } from './descriptor.ts'
import { drainPages } from './drain-pages.ts'
import { pullRequestLocalFilter } from './local-filter.ts'
import { encodePageCursor, type PagedResult } from './page-cursor.ts'
import { readPagedResult } from './paged-result.ts'
import { parsePullRequestDrainCursor, parseWorkItemCursor } from './search-cursors.ts'

describe('one page', () => {
  // The last row shows that text which isn't a cursor means the first page, and that a `cursor`
  // left in the input is dropped instead of being sent.
  test.each<[PagingInput, string | undefined, PagingInput]>([
    [{ page: 3 }, '{}', { page: 3 }],
    [{ page: 3 }, encodePageCursor(5), { page: 3 }],
    [{ page: 3 }, encodePageCursor('abc'), { cursor: 'abc' }],
    [{ pageSize: 25, cursor: 'stale' }, 'no JSON', { pageSize: 25, maxPageSize: 25 }],
  ])('%j with the cursor %s sends %j', async (input, cursor, sent) => {
    // The reader returns its own input as the only row, so `values` reveals what would have been
    // sent.
    const { values } = await readPagedResult(input, cursor, async (paging) => ({ data: [paging] }))
    expect(values).toEqual([sent])
  })

  // The cursor passed in is the one for 'abc'. An `endCursor` of 'abc' therefore encodes to the
  // same text and counts as no progress.
  test.each<[string, ProviderPageInfo | undefined]>([
    ['announces more without a way to it', { hasNextPage: true }],
    ['repeats its cursor', { hasNextPage: true, endCursor: 'abc' }],
    ['is missing', undefined],
  ])('a continuation that %s ends the read as partial', async (_name, pageInfo) => {
    // Without `pageInfo` the reader answers undefined, which is the case of a missing page after
    // the first.
    const page = await readPagedResult({}, encodePageCursor('abc'), async () => pageInfo && { data: [], pageInfo })
    expect(page).toMatchObject({ paging: { more: false, truncated: true }, metadata: { completeness: 'partial' } })
  })
})

describe('a drain', () => {
  const scope = { providerId: 'github' }
  const pageTo = (cursor: string): PagedResult<string> => ({ values: [cursor], paging: { more: true, cursor } })
  // An error stays at the head of the steps, so calling again for the same page fails again. Pages
  // are shifted off, one for each call.
  const drain = (steps: (PagedResult<string> | Error | undefined)[], maxPages?: number) =>
    drainPages(
      async () => (steps[0] instanceof Error ? Promise.reject(steps[0]) : (steps.shift() as PagedResult<string>)),
      maxPages,
      scope,
    )

  // In the first case the third page points back to 'a'. Its row is still kept, and the stop
  // counts as truncation but not as a failure.
  test.each([
    { name: 'cursors that go round', steps: ['a', 'b', 'a'].map(pageTo), rows: 3, failures: undefined },
    { name: 'a page that fails', steps: [pageTo('a'), new Error('fetch failed')], rows: 1, failures: ['network'] },
    { name: 'a page that never comes', steps: [pageTo('a'), undefined], rows: 1, failures: ['unknown'] },
  ])('keeps its rows after $name', async ({ steps, rows, failures }) => {
    const { values, truncated, metadata } = await drain(steps)
    expect([values.length, truncated, metadata?.failures?.map(({ kind }) => kind)]).toEqual([rows, true, failures])
  })

  test('tells where it stopped when its budget ran out', async () => {
    // Two pages are read, so the result carries 'b', the cursor from which a later read can go on.
    expect(await drain(['a', 'b', 'c'].map(pageTo), 2)).toMatchObject({ truncated: true, paging: { cursor: 'b' } })
  })

  // These two errors must reach the caller; turning them into a partial result would hide that the
  // read was cancelled or the token refused.
  test('absorbs neither a cancellation nor a token that is refused outright', async () => {
    await expect(drain([pageTo('a'), new CancellationError()])).rejects.toBeInstanceOf(CancellationError)
    await expect(drain([new AuthenticationError({ providerId: 'github' }, 2)])).rejects.toBeInstanceOf(
      AuthenticationError,
    )
  })
})

test('a search cursor serves only its own query', () => {
  const drain = { key: 'mine', drain: 'd', page: 2, after: { time: 1, identity: 'x' } }
  expect(parsePullRequestDrainCursor(JSON.stringify(drain), 'mine')).toEqual(drain)
  expect(() => parsePullRequestDrainCursor(JSON.stringify(drain), 'other')).toThrow('produced by a different query')
  // Page 1 needs no cursor, and page 3 with 50 items a page starts at (3 - 1) * 50 = 100.
  expect([1, 3].map((page) => parseWorkItemCursor(encodePageCursor(page), 'k', 50)?.offset)).toEqual([undefined, 100])
  expect(() => parseWorkItemCursor('{"key":"k","snapshot":"s","offset":-1,"page":2}', 'k', 50)).toThrow(
    'Work item search cursor',
  )
})

// Text is trimmed and compared without regard to case, here against the description. A missing
// draft flag passes `draft: false`, and an update exactly at `updatedAfter` still passes.
test.each([
  [{ text: ' RETRY ' }, true],
  [{ text: 'other' }, false],
  [{ draft: false }, true],
  [{ updatedAfter: '2024-02-01' }, true],
  [{ createdAfter: '2024-01-02' }, false],
])('the local filter %j answers %s', (criteria, passes) => {
  const pullRequest = {
    title: 'Fix',
    description: 'Retry once',
    createdDate: new Date('2024-01-01'),
    updatedDate: new Date('2024-02-01'),
  }
  expect(pullRequestLocalFilter(criteria)(pullRequest)).toBe(passes)
})
