/*
 * Runs the migration on a real database in a temporary folder and compares all settings
 * afterwards. Each case is written as the settings before and after, so a key missing from the
 * second set must have been deleted.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { migrateAgentDefaultStrategy } from './agent-default-strategy.ts'

/**
 * Stored in every case and expected back, since a key of an agent that isn't its strategy must
 * survive.
 */
const other = { 'agentSettings.pi.enabled': 'false' }

type Settings = Record<string, string>

/**
 * In order: the agents differ; only one has a known strategy, and two are needed; a default exists
 * already, which wins even over agents that agree.
 */
const unchanged: Settings[] = [
  { 'agentSettings.codex.strategy': '"acp"', 'agentSettings.pi.strategy': '"terminal"' },
  { 'agentSettings.codex.strategy': '"acp"', 'agentSettings.pi.strategy': '"other"' },
  {
    'agentSettings.codex.strategy': '"acp"',
    'agentSettings.pi.strategy': '"acp"',
    'agents.defaultStrategy': '"terminal"',
  },
]

// In the first case one value has no JSON quotes and still counts as the same strategy, and one
// agent's name contains a dot.
test.each<[string, Settings, Settings]>([
  [
    'agents that agree give the default',
    {
      'agentSettings.codex.strategy': '"terminal"',
      'agentSettings.pi.strategy': 'terminal',
      'agentSettings.custom:a.b.strategy': '"terminal"',
    },
    { 'agents.defaultStrategy': '"terminal"' },
  ],
  ...unchanged.map((settings): [string, Settings, Settings] => [
    `${Object.values(settings).join(' and ')} stay as they are`,
    settings,
    settings,
  ]),
])('%s', async (_name, before, after) => {
  const folder = await mkdtemp(join(tmpdir(), 'strategy-'))
  const database = openAppDatabase(join(folder, 'app.db'))
  onTestFinished(async () => {
    // Closed before the folder goes, since Windows doesn't remove a file that is open.
    database.close()
    await rm(folder, { recursive: true })
  })
  for (const [key, value] of Object.entries({ ...before, ...other })) database.setSetting(key, value)
  migrateAgentDefaultStrategy(database, database.transaction)
  const settings = database.getSettings().map(({ key, value }) => [key, value])
  expect(Object.fromEntries(settings)).toEqual({ ...after, ...other })
})
