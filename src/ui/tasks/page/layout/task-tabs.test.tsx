/*
 * Runs the slot tabs on a layout store in a browser page, so that storage and focus are the
 * browser's own. The first test calls the tab methods directly and reads the active key back. The
 * second draws the open tabs and closes one through the hotkey manager, to see where the
 * keyboard's focus lands.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { HotkeyCatalog } from '#contract/hotkeys/catalog.ts'
import { createHotkeyManager } from '#ui/components/primitives/hotkeys/hotkey-manager.ts'
import { HotkeysContext } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useSlotCommands } from '../commands/use-workspace-commands.ts'
import { slotOfSelection } from '../data/slot-of.ts'
import { selectionKey, taskSlots } from '#ui/work/tasks/selection.ts'
import { createLayoutStore } from './page-layout.ts'
import { createSlotTabs, type SlotTabs } from './task-tabs.ts'

test.each<[string, (tabs: SlotTabs) => void]>([
  ['hidden', (tabs) => tabs.hideSlot('terminal')],
  ['closed', (tabs) => tabs.close('terminal:t')],
  ['gone', (tabs) => tabs.prune((key) => key !== 'terminal:t')],
])('keys are about the conversation again once the terminal is %s', (_how, leave) => {
  // The store reads its first layout from localStorage under the task's id, so tabs left by an
  // earlier case would be open here.
  localStorage.clear()
  const tabs = createSlotTabs(createLayoutStore('task'), slotOfSelection)
  tabs.open({ kind: 'session', sessionId: 's' }, 'permanent')
  tabs.open({ kind: 'terminal', terminalId: 't' }, 'permanent')
  expect(tabs.activeKey()).toBe('terminal:t')
  leave(tabs)
  expect(tabs.activeKey()).toBe('session:s')
})

test('whoever closes a terminal by key goes on in the conversation', async () => {
  localStorage.clear()
  const store = createLayoutStore('task')
  const tabs = createSlotTabs(store, slotOfSelection)
  tabs.open({ kind: 'session', sessionId: 's' }, 'permanent')
  tabs.open({ kind: 'terminal', terminalId: 't' }, 'permanent')
  // One text field per open tab: closing the terminal takes its field away and leaves the
  // session's as a place for the focus.
  function Slots() {
    const { focused, slots } = usePageValue(store)
    useSlotCommands({ tabs, focused, slots, enabled: true })
    const keys = taskSlots.flatMap((slot) => slots[slot].tabs.map(selectionKey))
    return keys.map((key) => (
      <div key={key} data-tab-content={key}>
        <textarea aria-label={key} />
      </div>
    ))
  }
  const manager = createHotkeyManager({ isMac: true, isDesktop: true })
  const { getByRole } = await render(
    <HotkeysContext value={{ manager, definitions: HotkeyCatalog }}>
      <Slots />
    </HotkeysContext>,
  )
  await getByRole('textbox', { name: 'terminal:t' }).click()
  manager.executeById('close-tab')
  // The focus moves in a later animation frame, so this has to be awaited.
  await expect.element(getByRole('textbox', { name: 'session:s' })).toHaveFocus()
})
