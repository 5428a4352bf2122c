/*
 * Checks that a refresh which brought nothing new is told as a failure, for a single link and for
 * the button that refreshes all of them. Each case opens a page on a stubbed client, clicks
 * Refresh and waits for the same message.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { RefreshLinksButton } from '#ui/tasks/panes/worktrees/refresh-links-button.tsx'
import { LinkDetail } from './link-detail.tsx'

const url = 'https://github.com/ada/shop/pull/1'
const link = { kind: 'link', id: 'l', linkKind: 'pr', url, title: 'Cart', provider: 'github', status: 'open' }
const unanswered = { status: 'failed', rateLimited: [] }
/**
 * The status says refreshed although the link's provider was held back by its limit, so the status
 * alone can't decide what the person is told.
 */
const notAsked = { status: 'refreshed', rateLimited: [{ providerId: 'github', retryAfterMs: 60_000 }] }
const OneLink = () => <LinkDetail taskId="t" url={url} />
const AllLinks = () => <RefreshLinksButton taskId="t" scope={{ worktrees: false }} />

test.each([
  { name: 'one link, whose host does not answer,', Page: OneLink, answer: unanswered },
  { name: 'one link, whose host limits requests,', Page: OneLink, answer: notAsked },
  { name: 'all links, whose hosts do not answer,', Page: AllLinks, answer: unanswered },
])('the refresh of $name is told as a failure', async ({ Page, answer }) => {
  await openTestWindow({
    pages: { dashboard: Page },
    client: {
      app: {
        listTaskResources: async () => [link as LinkResource],
        // Both refresh calls give the same answer, so a case holds whichever of them its button
        // uses.
        refreshTaskLinks: async () => answer as never,
        refreshTaskProviderData: async () => answer as never,
      },
    },
  })
  await page.getByRole('button', { name: 'Refresh' }).click()
  await expect.element(page.getByText('Its host didn’t answer. Try again later.')).toBeVisible()
  await page.getByRole('button', { name: 'Dismiss' }).click()
})
