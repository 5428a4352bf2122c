import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'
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
  // Plays the settings store that the page shares with the other window.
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
  // The button waits for the settings to load, so the page has read '{}' before the store changes
  // behind its back.
  await expect.element(record).toBeEnabled()
  // Written straight into the map, so the page isn't told. A save built on the page's own copy
  // would drop this entry.
  stored.set(hotkeyOverridesKey, '{"open-settings":["Mod+F8"]}')
  await record.click()
  await expect
    .poll(() => JSON.parse(stored.get(hotkeyOverridesKey)!))
    .toEqual({ 'open-settings': ['Mod+F8'], 'new-task': ['Mod+F9'] })
})

const LauncherKey = () => String(useShortcuts().rows.find(({ id }) => id === 'open-launcher')?.fixed)

// A current of null is the default profile, and a string is another one.
test.each([
  { current: null, isFixed: 'false' },
  { current: 'work', isFixed: 'true' },
])('the key that works in every program is changed in the default profile alone: $current', async (given) => {
  const { current, isFixed } = given
  const { screen } = await openTestWindow({
    pages: { dashboard: LauncherKey },
    native: { profiles: { state: async () => ({ current }) as ProfilesSnapshot } },
  })
  await expect.element(screen.getByText(isFixed, { exact: true })).toBeVisible()
})
