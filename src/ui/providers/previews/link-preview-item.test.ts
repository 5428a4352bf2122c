/*
 * Checks which item `linkPreviewItem` picks for a link, and what it falls back to when no host has
 * told of one. One base link and one set of told items serve all cases; each case lays its changes
 * over the link and compares four fields of the result.
 */
import { expect, test } from 'vitest'
import type { ProviderIssueRow } from '#common/providers/rows.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import {
  fallbackIssueFromLink,
  fallbackPullRequestFromLink,
  linkPreviewItem,
  type ItemLink,
} from './link-preview-item.ts'

const url = 'https://github.com/acme/cart/issues/7'
const link: ItemLink = {
  url,
  linkKind: 'issue',
  provider: 'github',
  identifier: '7',
  title: null,
  status: 'closed',
  draft: null,
  merged: null,
  headBranch: null,
}
/**
 * An id that differs from the address marks an entry as told by its host. With no `linkUrls`, such
 * an issue can be found by its own address only.
 */
const told = (title: string, githubIssueNodeId: string) => ({
  entry: {
    providerId: 'github',
    issue: { ...fallbackIssueFromLink(link), id: title, title, githubIssueNodeId },
  } satisfies ProviderIssueRow,
  linkUrls: [],
})
/**
 * It keeps the identifier '7' of the base link, which is why its case expects '#7' although the
 * address ends in 3.
 */
const renamed: ItemLink = { ...link, linkKind: 'pr', url: 'https://github.com/acme/basket/pull/3', title: 'Renamed' }
/**
 * Both issues lie at the same address, so without a node id the first, 'Moved', wins. The pull
 * request has moved to another repository and is reached by its former address in `linkUrls`.
 */
const items = {
  task: { id: 't' } as TaskSummary,
  issues: [told('Moved', 'old'), told('Wheels', 'new')],
  pullRequests: [
    {
      entry: { providerId: 'github', pullRequest: fallbackPullRequestFromLink(renamed) } as const,
      linkUrls: ['https://github.com/acme/cart/pull/3'],
    },
  ],
}
const pullRequest = { linkKind: 'pr', url: 'https://github.com/acme/cart/pull/12' } as const

// Where no told item matches, the fields come from the link: address 71 with no title gives '#71'
// as title too, and the identifier 'x' is no number, so it becomes 0 and shows as '#0'.
test.each<{
  name: string
  link: Partial<ItemLink>
  expected: [ref: string, title: string, status: string, repo: string] | null
}>([
  { name: 'as its host tells it', link: {}, expected: ['#7', 'Moved', 'closed', 'cart'] },
  {
    name: 'of two at one address, the linked one',
    link: { githubIssueNodeId: 'new' },
    expected: ['#7', 'Wheels', 'closed', 'cart'],
  },
  {
    name: 'as far as the link tells',
    link: { url: `${url}1`, identifier: '71' },
    expected: ['#71', '#71', 'closed', 'cart'],
  },
  {
    name: 'as its host tells it since its repository was renamed',
    link: { linkKind: 'pr', url: 'https://github.com/acme/cart/pull/3' },
    expected: ['#7', 'Renamed', 'closed', 'basket'],
  },
  { name: 'not at all on an unknown host', link: { url: 'https://example.com/1', provider: null }, expected: null },
  {
    name: 'as a draft that is open',
    link: { ...pullRequest, identifier: 'x', title: 'Wheels', status: 'open', draft: true },
    expected: ['#0', 'Wheels', 'draft', 'cart'],
  },
])('a link shows its item $name', ({ link: changes, expected }) => {
  const item = linkPreviewItem(items, { ...link, ...changes })
  // A null item stays null here, which is what the case of the unknown host expects.
  expect(item && [item.ref, item.title, item.statusToken, item.repo]).toEqual(expected)
})
