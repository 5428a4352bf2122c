/*
 * Checks which agent, account and options `chooseAutomationAgent` picks when an automation names
 * them and when it leaves them out. The first test uses `ground` as it is, with one agent and no
 * defaults; the others spread it and replace parts. Their defaults come from stored sessions or
 * from a parsed default agent, and pass through `withoutRights` before the choice.
 */
import { expect, test } from 'vitest'
import { parseDefaultAgent } from '#common/agents/selection/starting-agent.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { chooseAutomationAgent, type AgentGround } from './agent-choice.ts'
import { readLastUsedAgents, withoutRights } from './last-used-agents.ts'

const ground = {
  agents: [{ id: 'a', name: 'Agent', command: 'agent', args: [] }],
  defaults: { adapterId: null, defaultPresetId: null, optionsByAgent: {}, accountByAgent: {} },
  presets: [],
  firstChoice: null,
  orgPolicy: null,
} satisfies AgentGround

test('an automation keeps the agent and the account that it names, also when they are gone', () => {
  expect(chooseAutomationAgent({ adapterId: 'a', accountId: 'deleted' }, ground)).toMatchObject({
    accountId: 'deleted',
  })
  // Only 'a' is offered. The missing 'b' is reported as unavailable instead of being replaced by
  // 'a'.
  expect(chooseAutomationAgent({ adapterId: 'b' }, ground)).toEqual({ is: 'unavailable', adapterId: 'b' })
})

test('one that names no agent takes the model and account of the last session of the person, not its rights', () => {
  using stored = openTestDatabase()
  const { database: db } = stored
  stored.addTasks('own', 'automated')
  const overrides = { modelId: 'large', modeId: 'free', configOverrides: { effort: 'high', allow_all: 'on' } }
  // 'chosen' must win although five sessions are newer. Those belong to a panel, a helper, an
  // automation run or an outside origin, and so don't count as the person's own.
  const sessions = [
    { id: 'older', accountId: 'own' },
    { id: 'chosen', accountId: 'work', taskId: 'own', overrides },
    { id: 'chat', scope: 'panel' as const },
    { id: 'helper', taskId: 'own' },
    { id: 'run', taskId: 'automated' },
    { id: 'outside', taskId: 'own', origin: 'external' },
    { id: 'imported', origin: 'import' },
  ]
  for (const [minute, session] of sessions.entries()) {
    const createdAt = `2026-01-01T00:0${minute}:00.000Z`
    // The first two sessions use 'a' and all newer ones 'b', so counting a wrong one would show in
    // the chosen adapter.
    const adapterId = minute < 2 ? 'a' : 'b'
    db.saveSessionMetadata({ adapterId, createdAt, lastActiveAt: createdAt, ...session })
  }
  // Marks 'helper' as started by the agent of 'chosen'. Its own metadata doesn't tell it from a
  // session of the person.
  const started = { fromId: 'chosen', toId: 'helper', creatorId: 'chosen', sessionId: 'chosen', addedBy: 'agent' }
  db.sessionRelationships.insert({ ...started, kind: null, reason: null })
  const run = { runId: 'r', provider: 'schedule', sourceKind: 'schedule', sourceRef: 'nightly', taskId: 'automated' }
  db.recordAutomationRunLaunch(run, '2026-01-01T00:00:00.000Z')

  const [agent] = ground.agents
  // Naming 'allow_all' as a permission option makes it a right, so it is dropped from the expected
  // overrides while 'effort' stays.
  const modeLevels = { modes: {}, launchAs: {}, permissionOptions: ['allow_all'] }
  const agents = [
    { ...agent!, id: 'b' },
    { ...agent!, modeLevels },
  ]
  const defaults = withoutRights(readLastUsedAgents(db, agents), agents)
  expect(chooseAutomationAgent({}, { ...ground, agents, defaults })).toEqual({
    is: 'agent',
    adapterId: 'a',
    accountId: 'work',
    overrides: { modelId: 'large', configOverrides: { effort: 'high' } },
    presetFallback: null,
  })
})

test('one that names no agent takes the model of the default agent, not its rights', () => {
  const agents = [{ ...ground.agents[0]!, modeLevels: { modes: {}, launchAs: {} } }]
  const chosen = { adapterIdOverride: 'a', presetId: 'p', modelId: 'large', modeId: 'free' }
  const options = { modelId: 'large', modeId: 'free', configOverrides: {}, launchConfigOverrides: {} }
  // The preset carries the same model and mode as the default that names it.
  const presets = [{ id: 'p', name: 'Free', adapterId: 'a', options }]
  const defaults = withoutRights(parseDefaultAgent(chosen)!, agents)
  expect(chooseAutomationAgent({}, { ...ground, agents, presets, defaults })).toMatchObject({
    overrides: { modelId: 'large' },
  })
})
