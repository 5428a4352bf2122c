/*
 * Checks searching from both ends: whole reads through the API, against a test GitHub whose result
 * limit, cursors and scope handling can be changed, and the builders of qualifiers by themselves.
 * The paging tests join the pages that `readAll` collects, which shows rows that were lost,
 * repeated or out of order between pages.
 */
import { expect, test } from 'vitest'
import type { IssueSearchCriteria } from '#common/providers/search-criteria.ts'
import { startGitHub, type TestGitHub } from '../testing/test-github.ts'
import { buildIssueSearchQualifiers, buildPullRequestSearchVariants, scopeQualifiers } from './qualifiers.ts'

/**
 * Reads until a page brings no cursor. The small pages make even twelve issues span several.
 */
async function readAll({ api, call }: TestGitHub, criteria: IssueSearchCriteria) {
  const pages = []
  for (let cursor: string | undefined; pages.length === 0 || cursor; cursor = pages.at(-1)?.cursor) {
    pages.push(await api.searchIssuesPage(call, { org: 'acme', criteria, cursor, pageSize: 4 }))
  }
  return { pages, numbers: pages.flatMap(({ values }) => values.map(({ id }) => Number(id))) }
}

const range = (count: number) => Array.from({ length: count }, (_, i) => i + 1)

// Both searches match more than 10 issues, so the low limit makes them continue from the time of
// their last row. Newest first, that time joins the lower bound in one range,
// `updated:2020-01-01..time`; oldest first, it replaces the bound.
test.each([
  { name: 'within the limit', searchLimit: 1000, sort: 'updated:desc', updatedAfter: undefined },
  { name: 'past the limit', searchLimit: 10, sort: 'updated:desc', updatedAfter: undefined },
  { name: 'past the limit, with a lower bound', searchLimit: 10, sort: 'updated:desc', updatedAfter: '2020-01-01' },
  {
    name: 'past the limit, oldest first',
    searchLimit: 10,
    sort: 'updated:asc',
    updatedAfter: '2020-01-01T00:00:00.000Z',
  },
] as const)(
  'overlapping searches read as one sorted list, each row once: $name',
  async ({ searchLimit, ...criteria }) => {
    await using world = await startGitHub()
    const { github } = world
    github.searchLimit = searchLimit
    for (const n of range(60)) {
      // Issues 3, 4 and 5 share the second `:01`, and so on. A search that continues from a time
      // includes that time again, so such ties come back and must be dropped by id.
      const updatedAt = `2030-01-01T00:00:${String(Math.floor(n / 3)).padStart(2, '0')}Z`
      github.addIssue('acme/app', {
        updatedAt,
        author: n % 2 ? 'ada' : 'grace',
        assignees: n % 3 === 0 || n > 40 ? ['ada'] : [],
      })
    }

    const { pages, numbers } = await readAll(world, { ...criteria, relationships: ['assigned', 'authored'] })

    // These are 46 issues: the 30 odd ones, 6 even multiples of 3 up to 40, and the 10 even ones
    // above 40. A repeated row would make the list longer.
    expect(numbers.toSorted((a, b) => a - b)).toEqual(range(60).filter((n) => n % 2 || n % 3 === 0 || n > 40))
    // The order within a second is open, so only seconds are compared, negated for newest first.
    const seconds = numbers.map((n) => Math.floor(n / 3) * (criteria.sort === 'updated:asc' ? 1 : -1))
    expect(seconds).toEqual(seconds.toSorted((a, b) => a - b))
    expect(pages.filter(({ truncated }) => truncated)).toEqual([])
  },
)

test('what can’t be read is told: the limit of an order without dates, a repeated cursor, withheld rows', async () => {
  await using world = await startGitHub()
  const { github } = world
  for (const _ of range(12)) github.addIssue('acme/app')

  github.searchLimit = 6
  // A count can't bound a search as a date can, so this one ends at the limit: 4 rows and then 2,
  // out of 12.
  const limited = await readAll(world, { sort: 'comments:desc' })
  expect(limited.numbers).toHaveLength(6)
  expect(limited.pages.at(-1)).toMatchObject({
    truncated: true,
    metadata: { omissions: [{ kind: 'provider-limit', limit: 6, totalCount: 12 }] },
  })

  // The second page ends on the cursor that it started from, so reading stops after two pages of 4
  // rows. Going on would ask for the same page for ever.
  Object.assign(github, { searchLimit: 1000, repeatsCursors: true })
  const stalled = await readAll(world, {})
  expect(stalled.numbers).toHaveLength(8)
  expect(stalled.pages.at(-1)).toMatchObject({ truncated: true, metadata: { completeness: 'partial' } })

  github.repeatsCursors = false
  // The withheld row is counted as skipped, and the other twelve are still delivered.
  github.addIssue('acme/secret').repository.permissions.ada = 'forbidden'
  const withheld = await readAll(world, {})
  expect(withheld.numbers).toHaveLength(12)
  expect(withheld.pages[0]?.metadata).toMatchObject({ failures: [{ skippedItems: { total: 1 } }] })
})

test('the cursor of another search is refused', async () => {
  await using world = await startGitHub()
  const { api, call, github } = world
  for (const _ of range(3)) github.addIssue('acme/app', { assignees: ['ada'] })
  const { cursor } = await api.searchMyIssues(call, { pageSize: 1, categories: { assigned: true } })
  // The cursor's key comes from its queries, and leaving out the categories makes different ones.
  await expect(api.searchMyIssues(call, { cursor })).rejects.toThrow('produced by a different query')
})

test('pull requests are searched and counted by relationship and state', async () => {
  await using world = await startGitHub()
  const { api, call, github } = world
  for (const state of ['OPEN', 'CLOSED', 'MERGED', 'MERGED'] as const) github.addPullRequest('acme/app', { state })
  github.addPullRequest('other/app', { author: 'grace', reviewRequests: ['ada'], number: 9 })
  github.addPullRequest('team/app', { author: 'grace', teamReviewRequests: ['ada'], number: 10 })
  github.addIssue('acme/app', { labels: ['good first issue'] })

  const page = await api.searchPullRequestsPage(call, {
    criteria: { relationships: ['author', 'review-requested'], states: ['open', 'closed'] },
    mergeQueue: true,
  })
  // Two relationships by two states make four searches. The merged 3 and 4 are in none of them,
  // since `closed` means closed without a merge.
  expect(page.values.map(({ number }) => number)).toEqual([10, 9, 2, 1])
  const [ofTeam, ofUser] = page.values
  expect(ofUser).toMatchObject({
    viewer: { id: ofUser?.reviewRequests?.[0]?.reviewer.id },
    mergeQueueRequired: false,
  })
  expect(ofTeam?.reviewRequests).toMatchObject([{ reviewer: { username: 'ada' }, isMyGroup: true }])
  // In acme one is closed and two are merged. The answer is the larger count, 2, not the sum.
  expect(
    await api.countPullRequests(call, [
      { org: 'acme', criteria: { states: ['closed', 'merged'] } },
      { repos: ['other/app'] },
    ]),
  ).toEqual([2, 1])
  expect(
    await api.countIssues(call, [{ org: 'acme', criteria: { labels: ['good first issue'] } }, { org: 'other' }]),
  ).toEqual([1, 0])
})

test.each([false, true])('what lies in any of several repositories is found (newer search: %s)', async (isNewer) => {
  await using world = await startGitHub()
  const { api, call, provider, github } = world
  // Here the newer search finds nothing in several scopes at once, so each repository is searched
  // separately. 30 searches are more than one request holds.
  github.narrowsByScope = isNewer
  const names = range(30).map((n) => `app${n}`)
  // app1 gets three pull requests, so 32 lie in the 30 named repositories and 33 in acme.
  for (const name of [...names, 'other', 'app1', 'app1'])
    github.addPullRequest(`acme/${name}`, { reviewRequests: ['ada'] })
  const repos = names.map((name) => `acme/${name}`)
  const criteria = { relationships: ['review-requested' as const] }
  const found = []
  for (let cursor: string | undefined, page = 0; page === 0 || cursor; page++) {
    const read = await api.searchPullRequestsPage(call, { repos, criteria, cursor, pageSize: 2 })
    found.push(...read.values)
    cursor = read.cursor
  }
  expect(found).toHaveLength(32)
  expect(new Set(found.map(({ url }) => url.split('/')[4]))).toEqual(new Set(names))
  expect(await api.countPullRequests(call, [{ repos }, { repos: ['acme/app1'] }, { org: 'acme' }])).toEqual([32, 3, 33])
  const named = names.slice(0, 3).map((name) => ({ namespace: 'acme', name }))
  expect((await provider.getPullRequestsForRepos({ repos: named })).data).toHaveLength(5)
})

// Quotes in a value become blanks: the first label stays one label, and the second has nothing
// left and is dropped. A time followed by other text is left out whole, while a fraction of a
// second is only cut off.
test.each<{ criteria: IssueSearchCriteria; added: string[] }>([
  { criteria: { labels: ['a" repo:other/app "', ' " '] }, added: ['label:"a repo:other/app"'] },
  { criteria: { text: 'crash org:other OR -label:x "' }, added: ['crash "org:other" "OR" "-label:x"'] },
  {
    criteria: { updatedAfter: '2030-01-01 is:closed', createdAfter: '2030-01-01T10:00:00.123Z' },
    added: ['created:>=2030-01-01T10:00:00Z'],
  },
  { criteria: { milestone: 'v1\n', withoutLinkedPullRequest: true }, added: ['milestone:"v1"', '-linked:pr'] },
])('no value adds a qualifier: $criteria', ({ criteria, added }) => {
  expect(buildIssueSearchQualifiers(criteria, undefined)).toEqual(['type:issue', 'is:open', 'archived:false', ...added])
})

test('a scope that can’t be carried, and an order that GitHub lacks, are refused', () => {
  expect(() => scopeQualifiers({ org: 'acme is:closed' })).toThrow('cannot search by the name')
  expect(() => buildPullRequestSearchVariants({ sort: 'title:asc' as never })).toThrow(
    "GitHub cannot order a pull request search by 'title:asc'",
  )
  // `all` takes in `open`, so one variant is left, with no qualifier for state. `scope` begins the
  // alias because no relationship was asked for.
  expect(buildPullRequestSearchVariants({ states: ['open', 'all'], draft: false })).toEqual([
    { alias: 'scopeAll', qualifiers: ['is:pr', 'draft:false', 'archived:false', 'sort:updated'] },
  ])
})
