/*
 * Builds the catalogue rows of one agent from its adapter id: six values that can be set, then a
 * place that can only be opened. Each value row pairs a catalogue id with a storage key from
 * `agentSettingKey`, so for `codex` the id `agents.codex.mode` stands for the key
 * `agentSettings.codex.strategy`. `listSettings` hands the function straight to `flatMap`, which
 * also passes an index and the array, so a second parameter here would receive the index.
 */
import { agentSettingKey } from './agent-keys.ts'
import { sessionStrategies } from './choices.ts'
import type { SettingsCatalogEntry } from './definitions.ts'

/** The settings of one agent, and the place where the order of its accounts is kept. */
export function agentSettingRows(adapterId: string): SettingsCatalogEntry[] {
  const sectionId = 'agents'
  // Shared by the two path rows, which puts them in one collapsible group. The adapter id in it
  // gives each agent a group of its own, such as `agent-codex-advanced`.
  const container = `agent-${adapterId}-advanced`
  // The ids need the prefix `agents.<adapterId>.`, by which `settingLabel` finds the agent's name,
  // and lower case, since `findSetting` lowers just the text asked for. The catalogue test counts
  // seven rows per agent.
  return [
    {
      kind: 'value',
      id: `agents.${adapterId}.enabled`,
      key: agentSettingKey(adapterId, 'enabled'),
      type: { kind: 'boolean' },
      defaultValue: true,
      risk: 'ask',
      sectionId,
      labelKey: 'settings.agents.enabled',
      descriptionKey: 'settings.agents.enabledHelp',
    },
    {
      kind: 'value',
      id: `agents.${adapterId}.mode`,
      key: agentSettingKey(adapterId, 'strategy'),
      type: { kind: 'enum', values: sessionStrategies },
      risk: 'ask',
      sectionId,
      labelKey: 'settings.agents.mode.rowLabel',
      descriptionKey: 'settings.agents.mode.help',
    },
    {
      kind: 'value',
      id: `agents.${adapterId}.home-path`,
      key: agentSettingKey(adapterId, 'homePath'),
      type: { kind: 'path' },
      risk: 'ask',
      sectionId,
      container,
      labelKey: 'settings.agents.homePath',
      descriptionKey: 'settings.agents.homePathHelp',
    },
    {
      kind: 'value',
      id: `agents.${adapterId}.binary-path`,
      key: agentSettingKey(adapterId, 'binaryPath'),
      type: { kind: 'path' },
      risk: 'ask',
      sectionId,
      container,
      labelKey: 'settings.agents.binaryPicker.label',
      descriptionKey: 'settings.catalog.agents.binary-path.description',
    },
    {
      kind: 'value',
      id: `agents.${adapterId}.artifacts-by-default`,
      key: agentSettingKey(adapterId, 'artifactsByDefault'),
      type: { kind: 'boolean' },
      defaultValue: true,
      risk: 'ask',
      sectionId,
      labelKey: 'settings.agents.artifactsByDefault.label',
      descriptionKey: 'settings.agents.artifactsByDefault.description',
    },
    {
      kind: 'value',
      id: `agents.${adapterId}.artifact-comment-turns`,
      key: agentSettingKey(adapterId, 'artifactCommentTurns'),
      type: { kind: 'boolean' },
      defaultValue: true,
      risk: 'ask',
      sectionId,
      labelKey: 'settings.agents.artifactCommentTurns.label',
      descriptionKey: 'settings.agents.artifactCommentTurns.description',
    },
    {
      kind: 'place',
      id: `agents.${adapterId}.limit-fallback-accounts`,
      sectionId,
      labelKey: 'settings.agents.accountOrder.label',
      descriptionKey: 'settings.agents.accountOrder.description',
      synonymsKey: 'settings.search.synonyms.keepRunning',
      notChangeable: 'complex',
    },
  ]
}
