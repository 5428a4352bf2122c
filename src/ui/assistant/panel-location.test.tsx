/*
 * Renders one probe page at several addresses and reads back, as JSON, what usePanelLocation makes
 * of the address, the task list and the sessions noted as shown.
 */
import { expect, test } from 'vitest'
import { useNoteShownSession } from '#ui/foundation/shown-sessions.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { usePanelLocation } from './panel-location.ts'

function Page() {
  useNoteShownSession('shown', true)
  // This one is left out because its id is passed as the panel's own chat, and 'hidden' because it
  // is noted as not shown.
  useNoteShownSession('own', true)
  useNoteShownSession('hidden', false)
  // The time zone depends on the machine, so it is taken out before the exact comparison.
  const { timeZone, ...location } = usePanelLocation('own')
  return <p data-testid="location">{JSON.stringify(location)}</p>
}

// 'an-issue' matches no listed task and so gives no taskId, while 'u' isn't listed either but is
// read from the path.
test.each([
  { address: '/dashboard?item=t', expected: { page: 'dashboard', taskId: 't', sessionIds: ['shown'] } },
  { address: '/dashboard?item=an-issue', expected: { page: 'dashboard', sessionIds: ['shown'] } },
  {
    address: '/task-detail/u?session=of-a-notification',
    expected: { page: 'task', taskId: 'u', sessionIds: ['shown'] },
  },
  { address: '/settings/voice', expected: { page: 'settings', settingsPage: 'voice' } },
])('at $address the assistant knows what is on screen', async ({ address, expected }) => {
  const { screen } = await openTestWindow({
    address,
    pages: { dashboard: Page, 'task-detail': Page, 'settings-voice': Page },
    client: { app: { listTasks: async () => [{ id: 't', name: 'Mend it' }] as never } },
  })
  await expect.poll(() => JSON.parse(screen.getByTestId('location').element().textContent) as unknown).toEqual(expected)
})
