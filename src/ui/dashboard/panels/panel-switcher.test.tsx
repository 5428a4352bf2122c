/*
 * Holds a modifier, steps twice and checks that a panel is picked only when the modifier is let
 * go. Both cases store their combination as a hotkey override, so the page reads its keys from the
 * settings.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { hotkeyOverridesKey } from '#contract/hotkeys/overrides.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { PanelSwitcher } from './panel-switcher.tsx'

test.each([
  { name: 'Control and Tab', combo: 'Ctrl+Tab', keys: '{Control>}{Tab}{Tab}', letGo: '{/Control}' },
  { name: 'keys that the person has chosen', combo: 'Alt+Q', keys: '{Alt>}qq', letGo: '{/Alt}' },
])('$name lead to the panel that is marked when they are let go', async ({ combo, keys, letGo }) => {
  const onPick = vi.fn<(id: string) => void>()
  const open = ['one', 'two', 'three']
  const panels = open.map((id) => ({ id, name: `Panel ${id}` }))
  const { screen } = await openTestWindow({
    pages: { dashboard: () => <PanelSwitcher panels={panels} open={open} active="one" onPick={onPick} /> },
    client: {
      app: {
        getSettings: async () => [
          { key: hotkeyOverridesKey, value: JSON.stringify({ 'panel-switcher-next': [combo] }) },
        ],
      },
    },
  })
  // Starting at `one`, the first step marks `two` and the second `three`, while the modifier stays
  // down.
  await userEvent.keyboard(keys)
  // Waiting for the option also waits out the delay of 120 ms before the list is drawn.
  await expect.element(screen.getByRole('option', { name: 'Panel three', selected: true })).toBeVisible()
  expect(onPick).not.toHaveBeenCalled()
  await userEvent.keyboard(letGo)
  expect(onPick.mock.calls).toEqual([['three']])
})
