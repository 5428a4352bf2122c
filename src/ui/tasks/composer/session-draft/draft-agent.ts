/*
 * Translates between the agent fields of a stored draft and the shape that the agent picker works
 * with: agentOfDraft reads them out, and withDraftAgent writes a picker's change back over the
 * draft.
 */
import { toSelectionOverrides } from '#common/agents/selection/launch-options.ts'
import type { ComposerDraft } from '#ui/foundation/drafts/composer-draft.ts'
import type { SessionLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import { launchChoiceOverrides } from '../agent/launch-agent-restore.ts'
import type { DraftAgent } from '../agent/use-composer-agent.ts'

/** The agent of a task's draft, as its picker works with it. */
export function agentOfDraft({ agent, agentChosen, strategy }: ComposerDraft): DraftAgent {
  // A stored agent without an adapterId counts as none, whatever else it holds.
  const { adapterId, accountId, presetId = null, presetEdited, ...overrides } = agent ?? {}
  return {
    agent: adapterId
      ? {
          ...launchChoiceOverrides({ adapterId, accountId, overrides }),
          presetId,
          ...(presetEdited && { presetEdited: true }),
        }
      : undefined,
    agentChosen,
    strategy,
  }
}

const toStored = (agent: SessionLaunchOverrides): NonNullable<ComposerDraft['agent']> => {
  const { accountId, adapterIdOverride, presetEdited, presetId } = agent
  return {
    ...toSelectionOverrides(agent),
    ...(adapterIdOverride && { adapterId: adapterIdOverride }),
    accountId,
    ...(presetId && { presetId }),
    ...(presetEdited && { presetEdited }),
  }
}

/**
 * The three old fields are taken off the draft first, so one that the picker no longer gives
 * disappears from it instead of keeping its former value.
 */
export const withDraftAgent = (
  { agent: _agent, agentChosen: _chosen, strategy: _strategy, ...draft }: ComposerDraft,
  { agent, agentChosen, strategy }: DraftAgent,
): ComposerDraft => ({
  ...draft,
  ...(agent && { agent: toStored(agent) }),
  ...(agentChosen && { agentChosen }),
  ...(strategy && { strategy }),
})
