/*
 * Checks how the map of agents is built and renewed, which strategies an agent offers, and how a
 * program version changes its terminal members. The cases share two small adapters and vary them
 * by spreading, so each states only what differs.
 */
import { expect, test } from 'vitest'
import { requireAdapter, type AgentAdapter } from './agent-adapter.ts'
import { gateTerminalMembers } from './overlays.ts'
import { createAgentRegistry } from './registry.ts'
import { defaultStrategyOf, effectiveStrategy, offeredStrategies } from './strategies.ts'

const chat: AgentAdapter = { id: 'codex', name: 'Codex', command: 'codex', args: [] }
/**
 * Has all that a choice needs: a terminal command, a setter, and a getter that already answers
 * `terminal`.
 */
const both: AgentAdapter = { ...chat, terminalCommand: 'codex', setStrategy: () => {}, getStrategy: () => 'terminal' }

test('the agents follow the settings, after the built-in ones', () => {
  let agents = [{ id: 'x', name: 'X', command: 'x', args: ['-a'], env: { K: 'v' }, kind: 'terminal' as const }]
  const { getAdapterMap } = createAgentRegistry({
    builtIn: [chat],
    // Reads the variable anew on each call, so the assignment further down reaches the registry.
    listCustomAgents: () => agents,
    isInstalled: () => true,
  })
  const before = getAdapterMap()
  expect([...before.keys()]).toEqual(['codex', 'custom:x'])
  expect(before.get('custom:x')).toMatchObject({ terminalCommand: 'x', terminalArgs: ['-a'], terminalEnv: { K: 'v' } })
  // The same list must give the very same map, not just an equal one.
  expect(getAdapterMap()).toBe(before)
  // A new array is needed here: the registry compares lists by identity, so emptying the old one
  // in place would leave the old map standing.
  agents = []
  expect([...getAdapterMap().keys()]).toEqual(['codex'])
  expect(() => requireAdapter(getAdapterMap(), 'custom:x')).toThrow('Unknown adapter: custom:x')
})

// `standard` is the strategy without any wish, `wished` the one that results when `terminal` is
// asked for. An agent that can't run in a terminal falls back to `acp`.
test.each([
  { name: 'chats only', adapter: chat, offered: ['acp'], standard: 'acp', wished: 'acp' },
  { name: 'can be set', adapter: both, offered: ['acp', 'terminal'], standard: 'acp', wished: 'terminal' },
  {
    name: 'terminal only',
    adapter: { ...both, setStrategy: undefined },
    offered: ['terminal'],
    standard: 'terminal',
    wished: 'terminal',
  },
  {
    name: 'has no terminal program',
    adapter: { ...both, terminalCommand: undefined },
    offered: ['acp'],
    standard: 'acp',
    wished: 'acp',
  },
])('strategies of an agent that $name', ({ adapter, offered, standard, wished }) => {
  expect(offeredStrategies(adapter)).toEqual(offered)
  expect(defaultStrategyOf(adapter)).toBe(standard)
  expect(effectiveStrategy(adapter, 'terminal')).toBe(wished)
  // Without a second argument the adapter's own `getStrategy` supplies the wish; `chat` has none
  // and stays with `acp`.
  expect(effectiveStrategy(adapter)).toBe(wished)
})

test('a version can take a terminal member away', () => {
  const adapter: AgentAdapter = {
    ...both,
    terminalModeArgs: (mode) => ['--mode', mode],
    // A key that is present with the value undefined removes the member, while an empty record
    // leaves everything as it was.
    terminalVersionGate: (version) => (version === '1.0' ? { terminalModeArgs: undefined } : {}),
  }
  expect(gateTerminalMembers(adapter, '1.0').terminalModeArgs).toBeUndefined()
  expect(gateTerminalMembers(adapter, '2.0').terminalModeArgs?.('plan')).toEqual(['--mode', 'plan'])
})
