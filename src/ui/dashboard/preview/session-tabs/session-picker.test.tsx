/*
 * Opens the session picker in a test window whose backend lists 23 conversations of other
 * programs, then clicks through the menu down to the item that counts the ones left out.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { SessionPicker } from './session-picker.tsx'

test('conversations for which the menu has no room are counted, and lead to where they can be searched', async () => {
  // The times fall from 100 to 78, so list order and newest first are the same order. With room
  // for 20, Talk 19 is the last one shown and 3 are left over.
  const sessions = Array.from({ length: 23 }, (_, index) => ({
    adapterId: 'a',
    accountId: null,
    sessionId: `s${index}`,
    title: `Talk ${index}`,
    lastActiveAt: 100 - index,
  }))
  const openAll = vi.fn<() => void>()
  const nothing = () => {}
  // Without sessions or archived ones, the picker is drawn only because there is a host path and
  // the setting below is on.
  const Picker = () => (
    <SessionPicker
      sessions={[]}
      shownId={undefined}
      archived={[]}
      hostPaths={['/code']}
      onOpen={nothing}
      onOpenArchived={nothing}
      onOpenConversation={nothing}
      onOpenAllConversations={openAll}
      onRestore={nothing}
    />
  )
  await openTestWindow({
    pages: { dashboard: Picker },
    client: {
      app: { getSettings: async () => [{ key: 'externalSessions.enabled', value: 'true' }] },
      agent: {
        listSessions: async () => [],
        listAdapters: async () => [],
        listDiscoveredSessions: async () => ({ sessions }),
      } as never,
    },
  })
  await page.getByRole('button', { name: 'Sessions' }).click()
  await page.getByRole('menuitem', { name: 'Conversations of other programs' }).click()
  await expect.element(page.getByRole('menuitem', { name: 'Talk 19' })).toBeVisible()
  await page.getByRole('menuitem', { name: '3 more' }).click()
  expect(openAll).toHaveBeenCalledOnce()
})
