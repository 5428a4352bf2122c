/*
 * Checks that a pull request and the worktree of its branch find each other in both directions.
 * Two repositories, shop and web, each have a worktree on a branch called cart, so the branch name
 * alone cannot decide which belongs together. A small component prints what the hook returns for
 * four items, and the test reads the lines.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { WorktreeCorrelationRequest } from '#common/tasks/correlations.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import type { RailItem } from '../rail/rail-sections.ts'
import type { TaskPage } from '../task-page.ts'
import { useBranchPartner } from './use-branch-partner.ts'

/**
 * The worktree id doubles as the repository name in the address. Both pull requests have number 1,
 * so only that part of the address keeps them apart.
 */
const pullOf = (worktreeId: string) => `https://github.com/ada/${worktreeId}/pull/1`
const worktreeOf = (worktreeId: string) => ({ kind: 'worktree', id: `place-${worktreeId}`, worktreeId, goneAt: null })
/**
 * Only the pull request of shop is linked to the task. The one of web is known from its branch
 * alone, which gives the test both kinds of answer.
 */
const linked = { kind: 'link', id: 'link-shop', linkKind: 'pr', url: pullOf('shop') }
const resources = [worktreeOf('shop'), worktreeOf('web'), linked] as unknown as TaskResourceRecord[]
const taskPage = {
  task: {
    id: 't',
    prLinks: [],
    issueLinks: [],
    worktreeEntries: ['shop', 'web'].map((worktreeId) => ({ repoId: worktreeId, worktreeId })),
  },
  contents: { resources },
} as unknown as TaskPage

test('a pull request and the worktree of its branch lead to each other, also where repositories share the name', async () => {
  const getWorktreeCorrelationsBatch = async (requests: WorktreeCorrelationRequest[]) =>
    requests.map(({ worktreeId }) => {
      // Each worktree is answered with the pull request of its own repository, in the order of the
      // requests.
      const entry = { providerId: 'github', pullRequest: { url: pullOf(worktreeId) } }
      const pullRequests = [{ source: 'branch-match', linkUrls: [], entry }]
      return { correlations: { branch: 'cart', pullRequests, issues: [] } }
    })
  const Partner = ({ name, item }: { name: string; item: unknown }) => {
    const partner = useBranchPartner(taskPage, item as RailItem)
    // Joins the kind and the id of the selection: kind 'resource' with resourceId 'place-shop'
    // prints as "resource place-shop".
    return <p>{`${name}: ${partner ? Object.values(partner).join(' ') : ''}`}</p>
  }
  await openTestWindow({
    pages: {
      dashboard: () => (
        <>
          <Partner name="linked" item={{ resource: linked }} />
          <Partner name="found" item={{ branchPr: { url: pullOf('web') } }} />
          <Partner name="shop" item={{ resource: resources[0] }} />
          <Partner name="web" item={{ resource: resources[1] }} />
        </>
      ),
    },
    client: { provider: { getWorktreeCorrelationsBatch } as never },
  })
  await expect.element(page.getByText('linked: resource place-shop')).toBeVisible()
  await expect.element(page.getByText('found: resource place-web')).toBeVisible()
  await expect.element(page.getByText('shop: resource link-shop')).toBeVisible()
  // No link resource exists for this pull request, so the partner is named by its address and not
  // by a resource id.
  await expect.element(page.getByText(`web: branch-pr ${pullOf('web')}`)).toBeVisible()
})
