import { cleanBranchName } from '#common/git/clean-branch-name.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { StartSessionRequest } from '#common/session/start-request.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { StartedFrom } from '#common/tasks/launch.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { emptyDraft, type ComposerDraft } from '#ui/foundation/drafts/composer-draft.ts'
import { keyOf, type DraftRef } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { launchStrategyFromParams } from '#ui/foundation/links/launch-strategy.ts'
import { createId } from '../attachments/composer-attachment.ts'
import { startOptionsOf, type SessionLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import type { SessionPlaceRow } from '#ui/session/workspace/sources/session-places.ts'

/** The facts of a place that a start needs. */
export type DraftPlace = Pick<SessionPlaceRow, 'worktreeId' | 'worktreePath' | 'repoId'>

export interface DraftStart {
  ref: DraftRef
  text: string
  /** The draft's text when the person started it. Only this text is sent. */
  startedText: string
  /** The ids of the draft's attachments at that time. */
  startedFiles: readonly string[]
  attachments: readonly PromptAttachment[]
  agent: SessionLaunchOverrides & { adapterIdOverride: string }
  strategy: SessionStrategy | undefined
  /** The ids of comments that are sent with the prompt. */
  reviewItemIds: readonly string[]
  /** Missing for a draft whose worktree still has to be made. */
  place: DraftPlace | undefined
  /** The repository in which the worktree is made. */
  repo: Pick<RepoRecord, 'id' | 'path'> | undefined
  startedFrom: StartedFrom
  /** Aborts when the draft is discarded. No session is started then, and one that was started is archived. */
  attempt: AbortSignal
}

type StartClient = Pick<BackendClient, 'agent' | 'app'>

/** The key of a worktree among the places of its task. */
export const worktreeKeyOf = (taskId: string, worktreeId: string): string => `${taskId}:${worktreeId}`

/** Makes the ids for the session and its first prompt. */
export const createStartIds = (): NonNullable<ComposerDraft['startIds']> => ({
  sessionId: crypto.randomUUID(),
  initialPromptId: createId(),
})

export const readDraft = (ref: DraftRef): ComposerDraft => taskDrafts.local.read(keyOf(ref)) ?? emptyDraft

export const archiveDiscarded = ({ agent }: Pick<BackendClient, 'agent'>, sessionId: string): void =>
  logFailure('archiving a discarded session', agent.closeSession(sessionId))

/**
 * Starts the session of a draft, and answers its id when its agent runs. The draft keeps the ids and the worktree of
 * the first attempt, so that another attempt makes neither a second session nor a second worktree.
 */
export async function startFromDraft(client: StartClient, start: DraftStart): Promise<string | undefined> {
  const { attempt, ref, startedText, startedFiles } = start
  const startIds = readDraft(ref).startIds ?? createStartIds()
  const { sessionId } = startIds
  taskDrafts.update(ref, (draft) => ({ ...draft, startIds, startedText, startedFiles }))
  const place = start.place ?? (await createPlace(client, start, sessionId))
  if (!place || attempt.aborted) return undefined
  await taskDrafts.local.save()
  if (attempt.aborted) return undefined
  const archive = () => archiveDiscarded(client, sessionId)
  attempt.addEventListener('abort', archive)
  // Sessions are listed before their agents run, and go again with an agent that can't be started.
  await client.agent.startSession(toRequest(start, place, startIds))
  if (!attempt.aborted) return sessionId
  // The first request to archive the session may have reached the back end before it knew the session.
  archive()
  return undefined
}

async function createPlace(
  client: StartClient,
  { attempt, ref, repo }: DraftStart,
  sessionId: string,
): Promise<DraftPlace | undefined> {
  const { branchTarget } = readDraft(ref)
  if (!repo || !branchTarget) throw new Error('Choose where the session is to work.')
  const { value } = branchTarget
  const named = { ...value, branchName: cleanBranchName(value.branchName) }
  const config = launchStrategyFromParams(repo.id, repo.path, named)
  const { worktreeId, worktreePath } = await client.app.createTaskWorktree(ref.taskId, config, sessionId)
  // Nothing is written to a draft that was discarded meanwhile.
  if (attempt.aborted) return undefined
  taskDrafts.update(ref, ({ branchTarget: _made, ...draft }) => ({
    ...draft,
    workdirKey: worktreeKeyOf(ref.taskId, worktreeId),
  }))
  return { worktreeId, worktreePath, repoId: repo.id }
}

function toRequest(
  { ref, text, attachments, agent, strategy, reviewItemIds, startedFrom }: DraftStart,
  { worktreeId, worktreePath, repoId }: DraftPlace,
  { sessionId, initialPromptId }: NonNullable<ComposerDraft['startIds']>,
): StartSessionRequest {
  const { source, taskContext } = readDraft(ref)
  const { accountId, adapterIdOverride: adapterId } = agent
  const isPrompted = text !== '' || attachments.length > 0
  return {
    taskId: ref.taskId,
    sessionId,
    adapterId,
    accountId,
    ...(strategy && { strategy }),
    ...startOptionsOf(agent),
    ...(isPrompted && { initialPrompt: text, initialPromptId, attachments: [...attachments] }),
    ...(reviewItemIds.length > 0 && { reviewItemIds: [...reviewItemIds] }),
    ...(taskContext === false && { taskContext }),
    ...(source?.include && { sourceSessionId: source.sessionId, origin: 'from-session', ...source.boundary }),
    worktreeId,
    worktreePath,
    repoId,
    startedFrom,
  }
}
