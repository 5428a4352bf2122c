/*
 * Checks in a browser that the list explorer tells which repository was left out of a list made
 * from all repositories. It renders `ListExplorer` under a fixed panel context with a stubbed
 * provider client, changes the scope through the menu and reads the note.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { ListExplorer } from './list-explorer.tsx'
import { ExplorerPanelContext, type ExplorerPanel } from './panel-context.ts'

/**
 * An empty text keeps the explorer on its plain list, where the note is drawn; a search wouldn't
 * show it. The callbacks do nothing, as the test only works with state inside the explorer.
 */
const panel: ExplorerPanel = {
  kind: 'issue',
  text: '',
  isTyping: false,
  linked: 'all',
  setLinked: () => {},
  heldKeys: new Set(),
  pickedKeys: new Set(),
  toggle: () => {},
  point: () => {},
  showDetails: undefined,
  chooseProvider: () => {},
  providerPicked: false,
}
const github: ProviderSummary = { id: 'github', name: 'GitHub', connected: true, connections: [] }

test('a list of all repositories says which one it leaves out', async () => {
  // The test presses the scope chip straight away, so the window must be wide enough for the
  // filters not to be folded behind their button.
  await page.viewport(1200, 800)
  const emptyPage = { issues: [], warnings: [], page: { currentPage: 1, itemsPerPage: 30 }, hasMore: false }
  // The count of 1500 is expected in the note as "1,500".
  const busy = { key: 'ada/busy', repo: 'ada/busy', providerId: 'github' as const, openCount: 1500 }
  const { screen } = await openTestWindow({
    pages: {
      dashboard: () => (
        <ExplorerPanelContext value={panel}>
          <ListExplorer providers={[github]} />
        </ExplorerPanelContext>
      ),
    },
    client: {
      provider: {
        getProviderVisibility: async () => ({
          instanceId: 'a',
          generation: 1,
          revision: 1,
          status: 'ready',
          hidden: {},
        }),
        listProviders: async () => [github],
        listAllIssues: async () => emptyPage,
        // Only this answer names a skipped repository. The one for all issues has none.
        listRepoIssues: async () => ({
          ...emptyPage,
          skippedRepos: [busy],
          cappedRepos: [],
          pendingRepos: [],
          listedRepos: [busy],
        }),
      },
    },
  })
  // The explorer starts with the scope "mine", so the chip has this name until the next step
  // changes it.
  await screen.getByRole('button', { name: 'Whose: Mine' }).click()
  await screen.getByRole('menuitemradio', { name: /^My repositories/ }).click()
  await expect.element(screen.getByRole('note')).toHaveTextContent('The 1,500 open issues of ada/busy are left out.')
})
