/*
 * Checks that a stored scope of mode `orvane` is widened to the repositories now on the machine.
 * The stored scope knows only `ada/old`, while the catalog reports `old` and `new`, so the hook
 * has to rebuild the set from the remotes instead of returning what was stored.
 */
import { expect, test } from 'vitest'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { readRepoScope, repositoriesOfScope } from './repo-scope.ts'
import { useRepoScope } from './use-repo-scope.ts'

test('whoever searches the repositories of this machine also searches those that have come since', async () => {
  const provider = { id: 'github' as const, name: 'GitHub', connected: true, connections: [] }
  const stored = {
    repoScope: readRepoScope({ mode: 'orvane', repos: ['["ada","old"]'] }),
    selectionIdentity: undefined,
  }
  // Printing the scope as JSON lets the test match owners, names and their order as page text.
  const Scope = () => JSON.stringify(repositoriesOfScope(useRepoScope(provider, stored).repoScope))
  const repos = ['old', 'new'].map((name) => ({ id: name, path: `/repos/${name}` }))
  const { screen } = await openTestWindow({
    pages: { dashboard: Scope },
    client: {
      app: { getRepos: async () => repos as never },
      provider: { listProviders: async () => [provider] },
      git: {
        listCatalogRemotes: async () =>
          repos.map(({ id, path }) => ({
            repoId: id,
            repoPath: path,
            remotes: [
              { name: 'origin', url: `https://github.com/ada/${id}`, host: 'github.com', owner: 'ada', repoName: id },
            ],
            failed: false,
          })),
      },
    },
  })
  await expect.element(screen.getByText('[{"owner":"ada","name":"old"},{"owner":"ada","name":"new"}]')).toBeVisible()
})
