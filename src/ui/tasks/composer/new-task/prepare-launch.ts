import type { PromptAttachment } from '#common/session/attachments.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { StartedFrom } from '#common/tasks/launch.ts'
import { createId } from '#ui/session/composer/attachments/composer-attachment.ts'
import { startOptionsOf, type SessionLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import type { PreparedLaunch } from '#ui/tasks/launch/use-start-launch.ts'
import { settlePlace, type PlaceReads } from '../repo/settle-place.ts'
import { ownedByPlace } from '../staged/start-staged.ts'
import type { NewTaskSeed, StagedResources } from '#ui/work/composer/staged-resources.ts'

interface ComposedTask {
  staged: StagedResources
  text: string
  /** Sent when nothing but addresses is written. */
  issuePrompt: string
  attachments: PromptAttachment[]
  agent: SessionLaunchOverrides & { adapterIdOverride: string }
  strategy: SessionStrategy | undefined
  startedFrom: StartedFrom
  /** What the composer begins with again if nothing comes of the launch. */
  seed: NewTaskSeed
}

/** A launch that can be handed to another window. */
export type ComposedLaunch = PreparedLaunch & { retry: { kind: 'launcher'; seed: NewTaskSeed } }

const longestName = 80

/** What the task is called until it has a name of its own. */
function nameOf({ text, staged }: Pick<ComposedTask, 'text' | 'staged'>): string {
  const [link] = staged.links
  return (/\S.*/.exec(text)?.[0] ?? link?.title ?? link?.identifier ?? '').slice(0, longestName)
}

/** Makes a launch of what stands in a composer. */
export async function prepareLaunch(task: ComposedTask, reads: PlaceReads): Promise<ComposedLaunch> {
  const { agent, attachments, issuePrompt, seed, staged, startedFrom, strategy, text } = task
  const { adapterIdOverride: adapterId, accountId } = agent
  const { files, folders, links, pendingClones, sourceSession, stagedUploads } = staged
  // The address of an issue doesn't say what is to be done with it.
  const isUntold = issuePrompt !== '' && text.replace(/https?:\/\/\S+/g, '').trim() === ''
  // Links whose places are known have nothing to be read for.
  const open = ownedByPlace(staged.pasteRecords, staged.repos).filter(({ state }) => state === 'reading')
  return {
    request: {
      taskId: createId(),
      launch: {
        prompt: isUntold ? `${text}\n\n${issuePrompt}`.trim() : text.trim(),
        // The same prompt for every issue makes no name.
        ...(isUntold && { taskNameContext: { text: nameOf(task) } }),
        attachments,
        adapterId,
        accountId,
        ...startOptionsOf(agent),
        ...(strategy && { strategy }),
        ...(links.length > 0 && { links: [...links] }),
        ...(files.length > 0 && { fileResourceIds: files.map(({ resourceId }) => resourceId) }),
        ...(stagedUploads.length > 0 && {
          stagedFiles: stagedUploads.map(({ stagedPath, ...file }) => ({ ...file, path: stagedPath })),
        }),
        ...(sourceSession && { source: { sessionId: sourceSession.sessionId } }),
        startedFrom,
      },
      repos: await Promise.all(staged.repos.map(({ config }) => settlePlace(config, text.trim(), reads))),
      pendingClones,
      ...(open.length > 0 && { pasteRecords: open }),
      folders,
      agentPick: { adapterId, accountId },
    },
    taskName: nameOf(task),
    retry: { kind: 'launcher', seed },
  }
}
