import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { sessionOf } from '#ui/session/view/testing/test-view.tsx'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { SectionedDropdownMenu } from '#ui/tasks/menus/drawing/sectioned-menus.tsx'
import { useSessionActions } from './use-session-actions.tsx'

test('a session goes on under another account from its menu', async () => {
  await page.viewport(1280, 800)
  const accounts = ['work', 'home'].map((id) => ({
    id,
    baseAdapterId: 'one',
    isCli: id === 'work',
    label: '',
    login: `${id}@example.com`,
    historyMode: 'shared',
  }))
  const continueSessionAs = vi.fn<() => Promise<object>>(async () => ({}))
  const session = sessionOf({ id: 's', adapterId: 'one', accountId: null, state: 'idle' })
  function Row() {
    const { dialogs, menuOf } = useSessionActions(
      () => {},
      () => () => {},
    )
    return (
      <>
        <SectionedDropdownMenu sections={menuOf(session)} trigger={<button type="button">Menu</button>} />
        {dialogs}
      </>
    )
  }
  await openTestWindow({
    pages: { dashboard: Row },
    client: {
      agent: {
        listAdapters: async () => [{ id: 'one', name: 'One', supportsMultiAccount: true }],
        listClaudeAccounts: async () => accounts,
        getAdapterAuthStatus: async () => ({ authenticated: true }),
        getUsageSnapshot: async () => ({ snapshot: null, error: null }),
        continueSessionAs,
      } as never,
    },
  })
  const entry = page.getByRole('menuitem', { name: 'Continue as' })
  // The accounts have to be read first.
  await vi.waitFor(async () => {
    if (!page.getByRole('menu').query()) await page.getByRole('button', { name: 'Menu' }).click()
    expect(entry.query()).not.toBeNull()
  })
  await entry.click()
  await page.getByRole('menuitem', { name: 'home@example.com' }).click()
  await vi.waitFor(() => expect(continueSessionAs).toHaveBeenCalledWith('s', 'home', undefined))
})
