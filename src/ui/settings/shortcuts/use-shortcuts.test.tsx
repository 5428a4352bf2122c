import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { hotkeyOverridesKey } from '#contract/hotkeys/overrides.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useShortcuts } from './use-shortcuts.ts'

function Shortcuts() {
  const { rows, isReady, record } = useShortcuts()
  const command = rows.find(({ id }) => id === 'new-task')!
  return (
    <button disabled={!isReady} onClick={() => record(command, 'Mod+F9')}>
      Record
    </button>
  )
}

test('a new shortcut leaves those alone that another window has changed meanwhile', async () => {
  const stored = new Map([[hotkeyOverridesKey, '{}']])
  await openTestWindow({
    pages: { dashboard: Shortcuts },
    client: {
      app: {
        getSettings: async () => [...stored].map(([key, value]) => ({ key, value })),
        setSetting: async (key, value) => void stored.set(key, value),
      },
    },
  })
  const record = page.getByRole('button', { name: 'Record' })
  await expect.element(record).toBeEnabled()
  stored.set(hotkeyOverridesKey, '{"open-settings":["Mod+F8"]}')
  await record.click()
  await expect
    .poll(() => JSON.parse(stored.get(hotkeyOverridesKey)!))
    .toEqual({ 'open-settings': ['Mod+F8'], 'new-task': ['Mod+F9'] })
})
