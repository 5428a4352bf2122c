/*
 * Checks in a browser that the visibility dialog shows an error, not an empty result, when a
 * provider's lists can't be read.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { VisibilityDialog } from './visibility-dialog.tsx'

// Two ways to fail: the call rejects, or it answers with empty lists and fetchFailed. The second
// looks like a provider that has nothing, so the flag has to reach the alert.
test.each([
  ['GitHub is away', () => Promise.reject(new Error('GitHub is away'))],
  [
    'some items could not be read',
    async () => ({ orgs: [], repos: [], projects: [], warnings: [], fetchFailed: true }),
  ],
])('repositories that could not be read are not called none: %s', async (text, fail) => {
  await openTestWindow({
    pages: { dashboard: () => <VisibilityDialog providerId="github" onClose={() => {}} /> },
    client: {
      provider: {
        listProviders: async () => [{ id: 'github', name: 'GitHub', connected: true, connections: [] }] as never,
        // The stored scope reads without trouble, so the alert has to come from the lists.
        getProviderVisibility: async () => ({
          instanceId: 'i',
          generation: 1,
          revision: 1,
          status: 'ready',
          hidden: {},
        }),
        listOrgs: fail,
        listProviderRepos: fail,
        listProviderProjects: fail,
      } as never,
    },
  })
  await expect.element(page.getByRole('alert')).toHaveTextContent(text)
  await expect.element(page.getByText('Nothing found')).not.toBeInTheDocument()
})
