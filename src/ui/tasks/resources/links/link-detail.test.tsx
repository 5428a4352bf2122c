import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { RefreshLinksButton } from '#ui/tasks/panes/worktrees/refresh-links-button.tsx'
import { LinkDetail } from './link-detail.tsx'

const url = 'https://github.com/ada/shop/pull/1'
const link = { kind: 'link', id: 'l', linkKind: 'pr', url, title: 'Cart', provider: 'github', status: 'open' }
const unanswered = async () => ({ status: 'failed', rateLimited: [] }) as never

test.each([
  { what: 'a link', Page: () => <LinkDetail taskId="t" url={url} /> },
  { what: 'all links', Page: () => <RefreshLinksButton taskId="t" scope={{ worktrees: false }} /> },
])('a refresh of $what that no host answers is told as a failure', async ({ Page }) => {
  await openTestWindow({
    pages: { dashboard: Page },
    client: {
      app: {
        listTaskResources: async () => [link as LinkResource],
        refreshTaskLinks: unanswered,
        refreshTaskProviderData: unanswered,
      },
    },
  })
  await page.getByRole('button', { name: 'Refresh' }).click()
  await expect.element(page.getByText('Its host didn’t answer. Try again later.')).toBeVisible()
  await page.getByRole('button', { name: 'Dismiss' }).click()
})
