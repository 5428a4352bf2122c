import { recordOf, textOf } from '#common/json/read.ts'
import { normalizePresetOptions } from './launch-options.ts'
import type { StartingAgentDefaults } from './resolve-selection.ts'

/** The settings that hold the agents with which tasks, and chats with the assistant, start by default. */
export const defaultAgentKeys = { tasks: 'tasks.defaultAgent', askOrvane: 'askOrvane.defaultAgent' } as const

/** Undefined while no agent is chosen. */
export function parseDefaultAgent(stored: unknown): StartingAgentDefaults | undefined {
  const chosen = recordOf(stored)
  const adapterId = textOf(chosen?.adapterIdOverride)
  if (!chosen || !adapterId) return undefined
  return {
    adapterId,
    defaultPresetId: chosen.presetEdited === true ? null : (textOf(chosen.presetId) ?? null),
    optionsByAgent: { [adapterId]: normalizePresetOptions(chosen) },
    accountByAgent: { [adapterId]: textOf(chosen.accountId) ?? null },
  }
}
