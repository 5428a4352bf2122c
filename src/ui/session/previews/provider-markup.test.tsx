/*
 * Renders the same two-line source once for GitHub and once for GitLab in a test window, and
 * counts the `br` elements to show that the provider decides whether a single newline stays a line
 * break.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { ProviderMarkup } from './provider-markup.tsx'

test.each([
  { providerId: 'github', breaks: 1 },
  { providerId: 'gitlab', breaks: 0 },
] as const)('lines end where they do at $providerId', async ({ providerId, breaks }) => {
  const markup = <ProviderMarkup providerId={providerId} itemUrl="https://a.dev" source={'The wheels\nfall off'} />
  await openTestWindow({ pages: { dashboard: () => markup }, client: {} })
  const text = page.getByText('fall off')
  await expect.element(text).toBeVisible()
  expect(text.element().querySelectorAll('br')).toHaveLength(breaks)
})
