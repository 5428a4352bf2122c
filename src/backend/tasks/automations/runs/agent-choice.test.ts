import { expect, test } from 'vitest'
import { chooseAutomationAgent, type AgentGround } from './agent-choice.ts'

const ground = {
  agents: [{ id: 'a', name: 'Agent', command: 'agent', args: [] }],
  accounts: ['own', 'work', 'leaving'].map((id) => ({ id, baseAdapterId: 'a', isCli: id === 'own' })),
  defaults: { adapterId: null, defaultPresetId: null, optionsByAgent: {}, accountByAgent: {} },
  presets: [],
  isBeingRemoved: (id) => id === 'leaving',
  orgPolicy: null,
} satisfies AgentGround

test.each([
  ['work', 'work'],
  ['leaving', null],
  ['deleted', null],
  [null, null],
])('an automation that names the account %s runs under %s', (named, accountId) => {
  expect(chooseAutomationAgent({ adapterId: 'a', accountId: named }, ground)).toMatchObject({ accountId })
})
