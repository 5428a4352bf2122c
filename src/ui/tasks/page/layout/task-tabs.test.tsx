import { expect, test } from 'vitest'
import { slotOfSelection } from '../data/slot-of.ts'
import { createLayoutStore } from './page-layout.ts'
import { createSlotTabs, type SlotTabs } from './task-tabs.ts'

test.each<[string, (tabs: SlotTabs) => void]>([
  ['hidden', (tabs) => tabs.hideSlot('terminal')],
  ['closed', (tabs) => tabs.close('terminal:t')],
  ['gone', (tabs) => tabs.prune((key) => key !== 'terminal:t')],
])('keys are about the conversation again once the terminal is %s', (_how, leave) => {
  localStorage.clear()
  const tabs = createSlotTabs(createLayoutStore('task'), slotOfSelection)
  tabs.open({ kind: 'session', sessionId: 's' }, 'permanent')
  tabs.open({ kind: 'terminal', terminalId: 't' }, 'permanent')
  expect(tabs.activeKey()).toBe('terminal:t')
  leave(tabs)
  expect(tabs.activeKey()).toBe('session:s')
})
