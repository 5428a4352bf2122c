/*
 * Tries the session menu in a browser window against a made-up back end: once to continue a
 * session under another account, and once to archive a session whose agent is running.
 * `openMenuOf` draws the menu together with the dialogs of `useSessionActions`, and each test
 * gives it only the agent calls that it needs.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { SessionRecord } from '#common/session/record.ts'
import { sessionOf } from '#ui/session/view/testing/test-view.tsx'
import stopAgents from '#ui/shell/hosts/stop-agents.host.tsx'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { SectionedDropdownMenu } from '#ui/work/menus/drawing/sectioned-menus.tsx'
import { useSessionActions } from './use-session-actions.tsx'

/** What can be done with the session, in a window with this back end. */
async function openMenuOf(session: SessionRecord, agent: object) {
  await page.viewport(1280, 800)
  function Row() {
    // The dialogs are drawn beside the menu and not within it, so they remain when choosing an
    // entry closes the menu.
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
  await openTestWindow({ pages: { dashboard: Row }, hosts: [stopAgents], client: { agent: agent as never } })
}

test('a session goes on under another account from its menu', async () => {
  // Both accounts belong to the session's adapter `one`. The session has no account id of its own,
  // and `home` is the one that isn't the CLI's.
  const accounts = ['work', 'home'].map((id) => ({
    id,
    baseAdapterId: 'one',
    isCli: id === 'work',
    label: '',
    login: `${id}@example.com`,
    historyMode: 'shared',
  }))
  const continueSessionAs = vi.fn<() => Promise<object>>(async () => ({}))
  await openMenuOf(sessionOf({ id: 's', adapterId: 'one', accountId: null, state: 'idle' }), {
    listAdapters: async () => [{ id: 'one', name: 'One', supportsMultiAccount: true }],
    listClaudeAccounts: async () => accounts,
    getAdapterAuthStatus: async () => ({ authenticated: true }),
    getUsageSnapshot: async () => ({ snapshot: null, error: null }),
    continueSessionAs,
  })
  const entry = page.getByRole('menuitem', { name: 'Continue as' })
  // The accounts have to be read first.
  await vi.waitFor(async () => {
    // The menu is opened only when it isn't open already, since this block runs again until the
    // entry is there and a second click could close it.
    if (!page.getByRole('menu').query()) await page.getByRole('button', { name: 'Menu' }).click()
    expect(entry.query()).not.toBeNull()
  })
  await entry.click()
  // The labels are empty, so the account goes by its login.
  await page.getByRole('menuitem', { name: 'home@example.com' }).click()
  // The call has to carry the id of the account and not the login that was clicked.
  await vi.waitFor(() => expect(continueSessionAs).toHaveBeenCalledWith('s', 'home', undefined))
})

test('an agent at work ends with the archiving of its session only when the person agrees', async () => {
  const closeSession = vi.fn<(id: string) => Promise<void>>(async () => {})
  const listAdapters = async () => []
  await openMenuOf(sessionOf({ id: 's', state: 'running' }), { closeSession, listAdapters })
  // The check at the top runs once before each answer, so in the second round it proves that
  // Cancel has closed nothing. Only after Stop may the call come.
  for (const answer of ['Cancel', 'Stop']) {
    expect(closeSession).not.toHaveBeenCalled()
    await page.getByRole('button', { name: 'Menu' }).click()
    await page.getByRole('menuitem', { name: 'Archive session' }).click()
    await page.getByRole('alertdialog').getByRole('button', { name: answer }).click()
  }
  // The call may come some time after the click, hence the waiting.
  await vi.waitFor(() => expect(closeSession).toHaveBeenCalledWith('s'))
})
