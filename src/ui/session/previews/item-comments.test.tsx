/*
 * Renders `ItemComments` in a test window with a stubbed provider client, and checks that a newer
 * `updatedAt` on the issue makes it read the comments again.
 */
import { useState } from 'react'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { ProviderIssue } from '#common/providers/rows.ts'
import { dashboardItemFromIssue } from '#ui/work/items/items.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { ItemComments } from './item-comments.tsx'

test('a comment that is written while its issue is shown appears once the host tells that the issue has changed', async () => {
  const comments = ['It breaks']
  // The body doubles as the id, which the component uses as React key, so the bodies have to
  // differ.
  const toComment = (body: string) => ({ id: body, name: 'grace', createdAt: '2026-01-01', body, url: 'https://a.dev' })
  const issue = { id: 'I1', identifier: '1', url: 'https://github.com/ada/shop/issues/1', assignees: [] }
  function Shown() {
    const [updatedAt, setUpdatedAt] = useState('2026-01-01')
    const row = { providerId: 'github', issue: { ...issue, updatedAt } as unknown as ProviderIssue } as const
    return (
      <>
        <button type="button" onClick={() => setUpdatedAt('2026-01-02')}>
          Change
        </button>
        <ItemComments item={dashboardItemFromIssue(row, [])} />
      </>
    )
  }
  await openTestWindow({
    pages: { dashboard: Shown },
    client: {
      provider: {
        // Maps the array on each call, so a later read includes what was pushed since.
        getIssueComments: async () => ({
          status: 'ok',
          readKey: 'k',
          truncated: false,
          comments: comments.map(toComment),
        }),
      },
    },
  })
  // Waits for the first read to be drawn. Were "Mended" pushed earlier, that read could already
  // contain it and the test would prove nothing.
  await expect.element(page.getByText('It breaks')).toBeVisible()
  comments.push('Mended')
  await page.getByRole('button', { name: 'Change' }).click()
  await expect.element(page.getByText('Mended')).toBeVisible()
})
