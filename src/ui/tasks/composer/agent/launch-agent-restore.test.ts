/*
 * Checks when a composer may take up a remembered agent, and that a person's pick survives an
 * agent that arrives late. The first part runs a table against `launchAgentRestoreDecision`; the
 * second walks one `LaunchAgentRestorer` through calls that each build on the state left by those
 * before.
 */
import { expect, test } from 'vitest'
import { noLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import {
  launchAgentRestoreDecision,
  LaunchAgentRestorer,
  type LaunchAgentRestoreInputs,
} from './launch-agent-restore.ts'

/**
 * Gives `apply` as it stands, so each row below shows the effect of just the fields that it
 * changes.
 */
const ready: LaunchAgentRestoreInputs = {
  settings: 'success',
  startingAgent: 'last-used',
  hasDraftAgent: false,
  sessions: 'success',
  creator: 'success',
  agents: 'success',
  agentCount: 1,
}

test.each<{ name: string; given: Partial<LaunchAgentRestoreInputs>; expected: string }>([
  {
    name: 'settings that are read hold everything up',
    given: { settings: 'pending', agents: 'error' },
    expected: 'wait',
  },
  {
    name: 'the default agent needs the sessions',
    given: { startingAgent: 'default', sessions: 'error' },
    expected: 'skip',
  },
  { name: 'a new task has no creator', given: { startingAgent: 'default', creator: undefined }, expected: 'skip' },
  { name: 'the last agent needs no creator', given: { creator: 'error' }, expected: 'apply' },
  { name: 'a creator may still be named', given: { creator: 'pending' }, expected: 'wait' },
  {
    name: "a draft's own agent needs no sessions",
    given: { hasDraftAgent: true, sessions: 'error' },
    expected: 'apply',
  },
  { name: 'without agents there is none', given: { agentCount: 0 }, expected: 'skip' },
])('$name', ({ given, expected }) => {
  expect(launchAgentRestoreDecision({ ...ready, ...given })).toBe(expected)
})

test('what the person has picked is not overwritten by an agent that is found late', () => {
  const [picked, late] = ['one', 'two'].map((id) => ({ ...noLaunchOverrides, adapterIdOverride: id }))
  const restorer = new LaunchAgentRestorer({ decided: false })
  restorer.track(picked!)
  restorer.markUserPick()
  expect(restorer.apply(late!)).toBeUndefined()
  expect(restorer.userSelection(noLaunchOverrides)).toMatchObject({ adapterIdOverride: 'one', chosen: true })

  // A forced value gets through and sets `one` aside. The correction then goes to what was set
  // aside, so `restore` answers nothing, and applying undefined brings back that very object.
  expect(restorer.apply(late!, true)).toBe(late)
  const corrected = { ...picked!, modelId: 'm' }
  expect(restorer.restore(corrected)).toBeUndefined()
  expect(restorer.apply(undefined)).toBe(corrected)
})
