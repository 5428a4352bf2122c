/*
 * Mounts the dialog over an in-memory map that serves as the stored settings, and drives it in a
 * browser page. The first half types a name, presses Escape and cancels the question that follows,
 * after which the name must still be there. The second half saves and reads the map back.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { customAgentsKey, readCustomAgents } from '#common/agents/custom-agents.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { AddAgentDialog } from './add-agent-dialog.tsx'

test('what is written of an agent is not dropped unasked, and leaves those that another device has added meanwhile', async () => {
  const stored = new Map([
    [customAgentsKey, JSON.stringify([{ id: 'theirs', name: 'Theirs', command: 'their-agent' }])],
  ])
  const onAdded = vi.fn<(adapterId: string) => void>()
  const { queryClient } = await openTestWindow({
    pages: { dashboard: () => <AddAgentDialog open onClose={() => {}} onAdded={onAdded} /> },
    client: {
      app: {
        getSettings: async () => [...stored].map(([key, value]) => ({ key, value })),
        setSetting: async (key, value) => void stored.set(key, value),
      },
    },
  })
  const name = page.getByRole('textbox', { name: 'Name' })
  await name.fill('Ours')
  await userEvent.keyboard('{Escape}')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  await expect.element(name).toHaveValue('Ours')

  // The cached settings are emptied while the map still holds 'Theirs'. A save that built its list
  // from the cache would write 'Ours' alone, and the last expectation would fail.
  queryClient.setQueryData(queryKeys.settings(), [])
  await page.getByRole('textbox', { name: 'Command' }).fill('our-agent')
  await page.getByRole('button', { name: 'Add agent' }).click()
  await vi.waitFor(() => expect(onAdded).toHaveBeenCalled())
  expect(readCustomAgents(stored.get(customAgentsKey)).map((agent) => agent.name)).toEqual(['Theirs', 'Ours'])
})
