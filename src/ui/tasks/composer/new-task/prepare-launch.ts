import type { QueryClient } from '@tanstack/react-query'
import { toSelectionOverrides } from '#common/agents/selection/launch-options.ts'
import { cleanBranchName } from '#common/git/clean-branch-name.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { StartedFrom } from '#common/tasks/launch.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { createId } from '#ui/session/composer/attachments/composer-attachment.ts'
import type { SessionLaunchOverrides } from '#ui/session/data/launch-choice.ts'
import { repoWorktreesQuery } from '#ui/tasks/data/places.ts'
import type { PreparedLaunch } from '#ui/tasks/launch/use-start-launch.ts'
import { branchListQuery } from '../repo/branch-reads.ts'
import { findBranchLock } from '../repo/use-branch-lock.ts'
import { ownedByPlace } from '../staged/start-staged.ts'
import type { NewTaskSeed, StagedResources } from '../staged-resources.ts'

interface ComposedTask {
  staged: StagedResources
  text: string
  attachments: PromptAttachment[]
  agent: SessionLaunchOverrides & { adapterIdOverride: string }
  strategy: SessionStrategy | undefined
  startedFrom: StartedFrom
  /** What the composer begins with again if nothing comes of the launch. */
  seed: NewTaskSeed
}

/** A launch that can be handed to another window. */
export type ComposedLaunch = PreparedLaunch & { retry: { kind: 'launcher'; seed: NewTaskSeed } }

interface PlaceReads {
  client: Pick<BackendClient, 'git'>
  queryClient: QueryClient
}

/** A branch that has a worktree already is worked on there: git gives it no second one. */
async function settlePlace(config: RepoConfig, prompt: string, reads: PlaceReads): Promise<RepoConfig> {
  const { client, queryClient } = reads
  if (config.strategy === 'new-branch' || config.strategy === 'new-branch-in-place') {
    const { branchName = '', ...place } = config
    const suggested = queryClient.getQueryData<string | null>(queryKeys.branchNameSuggestion(config.repoId, prompt))
    const name = cleanBranchName(branchName) || suggested
    return { ...place, ...(name && { branchName: name }) }
  }
  if (config.strategy !== 'branch') return config
  const { branch, repoId, repoPath } = config
  const [worktrees, branches] = await Promise.all([
    queryClient.fetchQuery({ ...repoWorktreesQuery(client, { id: repoId, path: repoPath }), retry: false }),
    queryClient.fetchQuery({ ...branchListQuery(client, repoPath), retry: false }),
  ])
  const lock = findBranchLock(branch, worktrees, branches)
  const holder = lock && !lock.isMain ? worktrees.find(({ path }) => path === lock.path) : undefined
  return holder ? { repoId, repoPath, strategy: 'existing-worktree', worktreeId: holder.id } : config
}

const longestName = 80

/** What the task is called until it has a name of its own. */
function nameOf({ text, staged }: Pick<ComposedTask, 'text' | 'staged'>): string {
  const [link] = staged.links
  return (/\S.*/.exec(text)?.[0] ?? link?.title ?? link?.identifier ?? '').slice(0, longestName)
}

/** Makes a launch of what stands in a composer. */
export async function prepareLaunch(task: ComposedTask, reads: PlaceReads): Promise<ComposedLaunch> {
  const { agent, attachments, seed, staged, startedFrom, strategy, text } = task
  const { adapterIdOverride: adapterId, accountId, presetId, presetEdited } = agent
  const { files, folders, links, pendingClones, sourceSession, stagedUploads } = staged
  const overrides = toSelectionOverrides(agent)
  // The back end says best why a place can't be read.
  const settle = ({ config }: StagedResources['repos'][number]) =>
    settlePlace(config, text.trim(), reads).catch(() => config)
  // Links whose places are known have nothing to be read for.
  const open = ownedByPlace(staged.pasteRecords, staged.repos).filter(({ state }) => state === 'reading')
  return {
    request: {
      taskId: createId(),
      launch: {
        prompt: text.trim(),
        attachments,
        adapterId,
        accountId,
        ...(overrides && { overrides }),
        ...(presetId && {
          preset: { id: presetId, applied: overrides ?? {}, ...(presetEdited && { edited: true }) },
        }),
        ...(strategy && { strategy }),
        ...(links.length > 0 && { links: [...links] }),
        ...(files.length > 0 && { fileResourceIds: files.map(({ resourceId }) => resourceId) }),
        ...(stagedUploads.length > 0 && {
          stagedFiles: stagedUploads.map(({ stagedPath, ...file }) => ({ ...file, path: stagedPath })),
        }),
        ...(sourceSession && { source: { sessionId: sourceSession.sessionId } }),
        startedFrom,
      },
      repos: await Promise.all(staged.repos.map(settle)),
      pendingClones,
      ...(open.length > 0 && { pasteRecords: open }),
      folders,
      agentPick: { adapterId, accountId },
    },
    taskName: nameOf(task),
    retry: { kind: 'launcher', seed },
  }
}
