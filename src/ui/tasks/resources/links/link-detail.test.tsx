import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { LinkDetail } from './link-detail.tsx'

test('a refresh that no host answers is told as a failure', async () => {
  const url = 'https://github.com/ada/shop/pull/1'
  const link = { kind: 'link', id: 'l', linkKind: 'pr', url, title: 'Cart', provider: 'github', status: 'open' }
  await openTestWindow({
    pages: { dashboard: () => <LinkDetail taskId="t" url={url} /> },
    client: {
      app: {
        listTaskResources: async () => [link as LinkResource],
        refreshTaskLinks: async () => ({ status: 'failed' }) as never,
      },
    },
  })
  await page.getByRole('button', { name: 'Refresh' }).click()
  await expect.element(page.getByText('Its host didn’t answer. Try again later.')).toBeVisible()
})
