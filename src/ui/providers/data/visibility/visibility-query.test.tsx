/*
 * Checks that two changes made by one click are sent one after the other, the second built on the
 * answer to the first. A variable plays the back end: reads return it and changes replace it.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { VisibilityScope } from '#common/providers/visibility/visibility-scope.ts'
import type { VisibilitySnapshot } from '#common/providers/visibility/visibility-snapshot.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useSetProviderVisibility } from './visibility-query.ts'

function HideBoth() {
  const { mutate } = useSetProviderVisibility()
  const hide = (org: string) =>
    mutate({ providerId: 'github', change: (hidden) => ({ ...hidden, orgs: [...hidden.orgs, org] }) })
  // Both changes start in the same click, before either has an answer.
  return (
    <button type="button" onClick={() => ['acme', 'zoo'].forEach(hide)}>
      Hide
    </button>
  )
}

test('what is hidden in quick succession builds on what was hidden just before', async () => {
  let stored: VisibilitySnapshot = { instanceId: 'i', generation: 1, revision: 0, status: 'ready', hidden: {} }
  const setProviderVisibility = vi.fn<(id: string, hidden: VisibilityScope, base: VisibilityScope) => Promise<never>>()
  // The pause gives a second call the chance to overtake. If it did, its base would lack 'acme',
  // the check would throw and 'zoo' would not be stored.
  setProviderVisibility.mockImplementation(async (_, hidden, base) => {
    await Promise.resolve()
    expect(base.orgs).toEqual(stored.hidden.github?.orgs ?? [])
    // The higher revision makes the cache accept this answer as the newer one.
    stored = { ...stored, revision: stored.revision + 1, hidden: { github: hidden } }
    return { visibility: stored } as never
  })
  await openTestWindow({
    pages: { dashboard: HideBoth },
    client: { provider: { getProviderVisibility: async () => stored, setProviderVisibility } },
  })
  await page.getByRole('button', { name: 'Hide' }).click()
  await expect.poll(() => stored.hidden.github?.orgs).toEqual(['acme', 'zoo'])
})
