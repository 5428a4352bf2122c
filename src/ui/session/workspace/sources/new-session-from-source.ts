import type { SessionRecord } from '#common/session/record.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { LaunchOptions } from '#common/agents/selection/launch-options.ts'
import { selectionFromLiveOptions } from '#ui/agents/settings/selection.ts'
import { noLaunchOverrides, type SessionLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import type { SessionTarget, SourceBoundary } from '#ui/session/view/session-pane.ts'

/** The options with which a new session runs like another one. */
export type CopiedOverrides = LaunchOptions & { presetId: string | null; presetEdited?: true }

/** A request for a session that continues another one in the same place, perhaps with another agent. */
export interface NewSessionFromSourceRequest {
  sourceSessionId: string
  title: string
  sourceAdapterId: string
  adapterId: string
  accountId: string | null
  strategy?: SessionStrategy
  /** Only for the same agent, because another one has other options. */
  overrides?: CopiedOverrides
  /** The part of the other session's conversation that is taken over. */
  boundary?: SourceBoundary
  firstPrompt?: string
  worktreeId: string
  worktreePath: string
  repoId: string
}

export function sessionLaunchOverrides(session: SessionRecord): CopiedOverrides {
  const { configOptions, currentModeId, overrides = {}, preset } = session
  const { modelId = null, modeId = null, configOverrides, launchConfigOverrides, mcpServers = {} } = overrides
  const isLive = (configOptions?.length ?? 0) > 0 || currentModeId !== undefined
  const options: LaunchOptions = isLive
    ? selectionFromLiveOptions(configOptions ?? [], currentModeId, overrides)
    : {
        modelId,
        modeId,
        configOverrides: { ...configOverrides },
        launchConfigOverrides: { ...launchConfigOverrides },
        ...(Object.keys(mcpServers).length > 0 && { mcpServers: { ...mcpServers } }),
      }
  return { ...options, presetId: preset?.id ?? null, ...(preset?.edited && { presetEdited: true }) }
}

/** The preselected options for a session that continues this one; another agent gets none of them. */
export const picksToGoOnWith = (
  source: SessionRecord,
  { adapterId, accountId }: SessionTarget = source,
): SessionLaunchOverrides => ({
  ...(adapterId === source.adapterId ? sessionLaunchOverrides(source) : noLaunchOverrides),
  adapterIdOverride: adapterId,
  accountId,
})

export function newSessionFromSourceRequest(
  source: SessionRecord,
  { adapterId, accountId, strategy }: SessionTarget,
  { boundary, firstPrompt }: Pick<NewSessionFromSourceRequest, 'boundary' | 'firstPrompt'> = {},
): NewSessionFromSourceRequest {
  const { id, label, worktreeId, worktreePath, repoId } = source
  return {
    sourceSessionId: id,
    title: label,
    sourceAdapterId: source.adapterId,
    adapterId,
    accountId,
    ...(strategy && { strategy }),
    ...(adapterId === source.adapterId && { overrides: sessionLaunchOverrides(source) }),
    ...(boundary && { boundary }),
    ...(firstPrompt !== undefined && { firstPrompt }),
    worktreeId,
    worktreePath,
    repoId,
  }
}
