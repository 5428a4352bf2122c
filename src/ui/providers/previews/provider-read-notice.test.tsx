/*
 * Opens the notice in a test window with a fake client and checks that the alert's text and button
 * fit the cause: a refused token leads to the connection, any other failure to another try.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { TodoReadHealth } from '#common/providers/read-health.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { ProviderReadNotice } from './provider-read-notice.tsx'

test.each([
  { signIn: { github: 'refused' }, text: 'GitHub refused your token.', button: 'Look at the connection' },
  { signIn: {}, text: 'GitHub did not answer', button: 'Try again' },
] as const)('$text comes with what helps: $button', async ({ signIn, text, button }) => {
  await openTestWindow({
    pages: { dashboard: () => <ProviderReadNotice providerId="github" retrying={false} onRetry={() => {}} /> },
    client: {
      provider: {
        // GitHub has to be listed as connected, or the notice would take its earlier branch, which
        // has no alert.
        listProviders: async () => [{ id: 'github', name: 'GitHub', connected: true, connections: [] }],
        getTodoReadHealth: async () => ({ signIn }) as unknown as TodoReadHealth,
      },
    },
  })
  await expect.element(page.getByRole('alert')).toHaveTextContent(text)
  // Comparing the whole list of button texts also proves that no second button is offered.
  expect(
    page
      .getByRole('alert')
      .getByRole('button')
      .elements()
      .map(({ textContent }) => textContent),
  ).toEqual([button])
})
