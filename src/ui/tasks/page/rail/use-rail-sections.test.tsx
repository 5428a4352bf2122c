/*
 * Follows a pull request that was found by its branch from the back end's answer through
 * `useRailSections` to the two places that use its item: the preview link and the item menu. The
 * host is a self-hosted one, so both have to work from the entry's own URL and provider.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { useHeldLink } from '#ui/session/previews/use-held-link.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useItemMenu } from '../items/use-item-menu.tsx'
import type { TaskPage } from '../task-page.ts'
import { useRailSections } from './use-rail-sections.ts'

/**
 * The task has no linked pull requests, so the one that is found isn't left out as already linked.
 */
const taskPage = {
  task: { id: 't', prLinks: [], issueLinks: [], worktreeEntries: [{ repoId: 'r', worktreeId: 'w' }] },
  contents: {},
} as unknown as TaskPage

test('a pull request that is found on a self-hosted host is previewed, and the menu names the host', async () => {
  const pullRequest = { url: 'https://git.example.com/ada/shop/pull/1', title: 'Cart', number: 1, state: 'open' }
  const entry = { providerId: 'githubEnterprise', pullRequest }
  // Only entries with the source `branch-match` become rows of their own. With another source
  // `item` would stay undefined.
  const correlations = { branch: 'cart', pullRequests: [{ source: 'branch-match', linkUrls: [], entry }], issues: [] }
  const Found = () => {
    const rows = useRailSections(taskPage.task, taskPage.contents).flatMap((section) => section.rows)
    // Added rows have no item, so `each` has to be tested before `in`, which throws on undefined.
    const item = rows.map((row) => row.item).find((each) => each && 'branchPr' in each)
    const link = useHeldLink(item)
    const entries = useItemMenu(taskPage, item).sections.flatMap(({ items }) => items)
    return (
      <>
        <p>Preview of {link?.url}</p>
        {entries.map((each) => 'label' in each && <p key={each.id}>{each.label}</p>)}
      </>
    )
  }
  await openTestWindow({
    pages: { dashboard: Found },
    client: {
      app: { getRepos: async () => [] },
      provider: {
        getWorktreeCorrelationsBatch: async () => [{ correlations }],
        listProviders: async () => [{ id: 'githubEnterprise', connected: true, connections: [] }],
      } as never,
    },
  })
  await expect.element(page.getByText(`Preview of ${pullRequest.url}`)).toBeVisible()
  // The menu entry has to carry the name of the provider that came with the entry, as the address
  // alone doesn't tell it.
  await expect.element(page.getByText('Open on GitHub Enterprise')).toBeVisible()
})
