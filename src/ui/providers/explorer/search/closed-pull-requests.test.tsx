/*
 * Runs the hook against two hosts, one of which answers only when the test lets it. The first page
 * has to appear with GitHub's row alone, and the second has to bring GitLab's row from the request
 * that is already under way, without sending another.
 */
import { expect, test } from 'vitest'
import type { PullRequestPage } from '#common/providers/read-answers.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useClosedPullRequests } from './closed-pull-requests.ts'

test('closed pull requests of a host that hangs follow those of the others', async () => {
  const scopes = (['github', 'gitlab'] as const).map((providerId) => ({ providerId, repos: [] }))
  const pageOf = (providerId: string): PullRequestPage => ({
    pullRequests: [{ providerId, pullRequest: { url: `https://${providerId}.com/a/b/1`, title: providerId } } as never],
    warnings: [],
    page: { currentPage: 1, itemsPerPage: 1 },
    hasMore: false,
  })
  // Stays pending until the test resolves it, which stands for the host that hangs.
  const gitlab = Promise.withResolvers<PullRequestPage>()
  const asked: string[] = []
  const Closed = () => {
    const { candidates, hasMore, readMore } = useClosedPullRequests({ scopes, visibility: 'mine', enabled: true })
    const titles = candidates.map(({ title }) => title).join()
    // A button exists only while there is more to read, so finding one named `github` proves that
    // the page came without GitLab.
    return hasMore ? <button onClick={readMore}>{titles}</button> : titles
  }
  const { screen } = await openTestWindow({
    pages: { dashboard: Closed },
    client: {
      provider: {
        getProviderVisibility: async () => ({
          instanceId: 'a',
          generation: 1,
          revision: 1,
          status: 'ready',
          hidden: {},
        }),
        pullRequestSearchCapabilities: async () =>
          ({ relationships: ['authored'], states: ['closed', 'merged'] }) as never,
        searchPullRequests: async ({ request: { providerId } }) => {
          asked.push(providerId)
          return providerId === 'gitlab' ? gitlab.promise : pageOf(providerId)
        },
      },
    },
  })
  const more = screen.getByRole('button', { name: 'github' })
  await more.click()
  // Resolved only after the click, so the second page begins while GitLab is still silent.
  gitlab.resolve(pageOf('gitlab'))
  await expect.element(screen.getByText('github,gitlab')).toBeVisible()
  // A second `gitlab` here would mean that the pending read was sent again.
  expect(asked).toEqual(['github', 'gitlab'])
})
