/*
 * Looks at an agent's offer before, during and after changes to a running session. The page first
 * asks for the capabilities, then starts a session with an override, gives it two presets and
 * changes an option by hand. In between, the session's record shows what took effect.
 */
import { expect, test } from 'vitest'
import type { CapabilityWireRecord } from '#common/agents/capabilities.ts'
import { openAgentPage } from './testing/test-agent-page.ts'

test('a page learns what an agent offers, and gives a running session a preset', async () => {
  const { ask, start, settled, record, agent, folder } = await openAgentPage({ opened: undefined })
  const capabilities = () => ask<CapabilityWireRecord>('/agent/adapter-capability?adapterId=custom:a')
  expect(await capabilities()).toMatchObject({ defaultModelId: 'steady', currentModeId: 'ask' })
  // Asking what the agent offers must not leave a session in the list.
  expect(await ask('/agent/sessions')).toEqual([])

  const sessionId = await start({ initialPrompt: 'say hello', overrides: { configOverrides: { effort: 'low' } } })
  await settled(sessionId, 'unread')
  const query = new URLSearchParams({ adapterId: 'custom:a', cwd: folder })
  expect(await ask(`/agent/repo-commands?${query}`)).toMatchObject({ resolved: true })
  expect(await ask('/agent/agent-defaults?adapterId=custom:a')).toMatchObject({
    defaultConfigValues: { effort: 'medium' },
  })

  const preset = { id: 'fast', applied: { modelId: 'quick', modeId: 'code' } }
  await ask('/agent/session-preset', { sessionId, preset })
  const values = async () => (await record(sessionId)).configOptions?.map(({ currentValue }) => currentValue)
  expect(await record(sessionId)).toMatchObject({ currentModeId: 'code', preset })
  // The preset names no effort, so the `low` from the start gives way to the default `medium`.
  expect(await values()).toEqual(['quick', 'medium'])

  await ask('/agent/session-config-option', { sessionId, configId: 'model', value: 'steady' })
  // Changing the model by hand keeps the preset but marks it as edited.
  expect(await record(sessionId)).toMatchObject({ preset: { edited: true } })
  await ask('/agent/session-preset', { sessionId, preset: { id: 'old', applied: { modelId: 'retired' } } })
  // The new preset names no mode, so `code` from the one before goes back to `ask`. Its model
  // `retired` doesn't keep it from being applied.
  expect(await record(sessionId)).toMatchObject({ currentModeId: 'ask', preset: { id: 'old' } })

  // The changes above belong to the session; the agent's own defaults are as before.
  expect(await capabilities()).toMatchObject({ defaultModelId: 'steady', currentModeId: 'ask' })
  // Two in all, although the page asked for capabilities twice, for commands and for defaults
  // besides starting one session.
  expect(agent.received('session/new')).toHaveLength(2)
}, 90_000)
