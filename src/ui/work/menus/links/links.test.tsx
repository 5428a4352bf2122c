/*
 * Checks how pull requests and issues become link items, and how several queries combine into one
 * value. The first three tests call plain functions with partial rows that are cast to the full
 * types. The last one draws a component under its own `QueryClient` and tells values apart by
 * identity.
 */
import { QueryClient, QueryClientProvider, type QueryObserverResult } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import type { ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import type { TaskIssueLink } from '#common/tasks/task-summary.ts'
import { useCombinedQueries } from '#ui/foundation/cache/combined-queries.ts'
import { issueLinkItem, pullRequestLinkItem, type LinkItemContext } from '#ui/work/uncalled/link-items.ts'
import { prReviewSummary } from './review-summary.ts'

/**
 * Nothing is linked, checked out or found by a branch here, so a test sees just the effect of what
 * it overrides.
 */
const context: LinkItemContext = { task: { issueLinks: [] }, links: [], checkouts: [], foundByBranch: new Set() }
const url = 'https://github.com/ada/shop/pull/7'
const pullRequest = (more: Partial<ProviderPullRequestRow['pullRequest']> = {}) =>
  ({
    providerId: 'github',
    pullRequest: { id: 'node', number: 7, url, title: 'Carts', state: 'open', merged: false, draft: false, ...more },
  }) as ProviderPullRequestRow

test('reviewers are counted only where there are any', () => {
  const countsOf = (states: ('approved' | 'requested')[]) => {
    const reviewers = states.map((state) => ({ username: 'ada', state }))
    const { submitted, requested } = prReviewSummary(pullRequest({ reviewers }).pullRequest)
    return [submitted, requested]
  }
  // Null and not 0, so that having no reviewers differs from having none who answered.
  expect(countsOf([])).toEqual([null, null])
  // The approval is an answer and the two open requests aren't, which makes 1 of 3.
  expect(countsOf(['approved', 'requested', 'requested'])).toEqual([1, 3])
})

test('a pull request knows its link, its worktree and the branch that led to it', () => {
  // This address differs from the pull request's own, yet the link must be found, because
  // `linksTo` compares `linkUrlKey`s.
  const link = { kind: 'link', linkKind: 'pr', url: `${url}/files` } as LinkResource
  const checkout = { worktreeId: 'w', branch: 'cart' }
  // The earlier branch `old` is enough to set `foundByBranch`, although the set in `context` is
  // empty.
  const item = pullRequestLinkItem(pullRequest(), { ...context, links: [link], checkouts: [{ url, checkout }] }, 'old')
  expect(item).toMatchObject({ id: `pr:${url}`, ref: '#7', link, checkout, earlierBranch: 'old', foundByBranch: true })
  expect(pullRequestLinkItem(pullRequest({ url: '' }), context)).toMatchObject({ id: 'pr:node' })
  // The field is left out and not set to false, hence the check for the property itself.
  expect(pullRequestLinkItem(pullRequest(), context)).not.toHaveProperty('foundByBranch')
})

test('an issue that has moved stays the item that the task links', () => {
  const [before, after] = ['https://github.com/ada/shop/issues/3', 'https://github.com/ada/till/issues/9']
  const row = {
    providerId: 'github',
    issue: { id: 'i', identifier: '9', url: after, title: 'Round', labels: [], githubIssueNodeId: 'n' },
  } as unknown as ProviderIssueRow
  // The link has no node id, so the address in `movedTo` alone has to match it to the row.
  const issueLinks = [{ url: before, movedTo: { url: after, identifier: '9' } }] as TaskIssueLink[]
  const moved = issueLinkItem(row, { ...context, task: { issueLinks } })
  expect(moved).toMatchObject({ ref: '#9', labels: null, githubIssueNodeId: 'n' })
  // With the link, the id comes from the old address, and without it from the new one.
  expect(moved.id).not.toBe(issueLinkItem(row, context).id)
  expect(issueLinkItem({ ...row, providerId: 'linear' }, context)).not.toHaveProperty('githubIssueNodeId')
})

test('many reads combine to one value, of which only what was answered anew changes', async () => {
  const queryClient = new QueryClient()
  // An infinite stale time keeps the queries from reading again by themselves, so later changes
  // come from `setQueryData`.
  const options = ['a', 'b'].map((key) => ({
    queryKey: [key],
    queryFn: async () => ({ key, count: 0 }),
    staleTime: Infinity,
  }))
  const combine = (results: QueryObserverResult[]) => results.map(({ data }) => data)
  const seen: unknown[][] = []
  function Reader() {
    const value = useCombinedQueries(options, combine)
    if (seen.at(-1) !== value) seen.push(value)
    return JSON.stringify(value)
  }
  const screen = await render(
    <QueryClientProvider client={queryClient}>
      <Reader />
    </QueryClientProvider>,
  )
  await expect.element(screen.getByText('[{"key":"a","count":0},{"key":"b","count":0}]')).toBeInTheDocument()
  const [before, drawn] = [seen.at(-1)!, seen.length]
  // Equal to what the cache holds, so the old object stays and no new value appears. The next
  // write is the one change that is counted.
  queryClient.setQueryData(['b'], { key: 'b', count: 0 })
  queryClient.setQueryData(['b'], { key: 'b', count: 1 })
  await expect.element(screen.getByText('"count":1')).toBeInTheDocument()
  expect(seen.length).toBe(drawn + 1)
  // Nothing was written to `a`, so its object must be the very same one.
  expect(seen.at(-1)![0]).toBe(before[0])
})
