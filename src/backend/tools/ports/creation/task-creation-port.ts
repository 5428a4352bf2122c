/*
 * Offers the operations on tasks and sessions that agents' tools call, over the services in one
 * CreationParts. The port keeps no state of its own, so each call reads the database and the agent
 * service afresh. Archiving with a clean-up takes two calls: taskArchivePlan lists the worktrees
 * with their loss, and taskArchive takes the approved ones back with the agreed loss. Places are
 * resolved by two methods over the same lookup, one for places that exist and one for planned
 * ones. The helpers at the end turn internal records into the rows that are answered.
 */
import { randomUUID } from 'node:crypto'
import type { WorktreeLoss } from '#common/approvals/facts.ts'
import { agreementTo, type AgreedLoss } from '#common/git/agreed-loss.ts'
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import { entityLink } from '#common/links/entity-link.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { isBusy } from '#common/session/state.ts'
import type { WorktreeCleanupResult } from '#common/tasks/cleanup.ts'
import { effectiveStage } from '#common/tasks/completion/effective-stage.ts'
import type { TaskRelation } from '#common/tasks/task-summary.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { isActiveSession } from '#backend/repos/interest/holders.ts'
import { createTaskForAgent, type TaskCreationRequest, type TaskTarget } from '#backend/tasks/launch/task-creation.ts'
import type { BoundTaskPlace } from '#backend/tasks/places/task-places.ts'
import { requireTask } from '#backend/tools/content/content-ports.ts'
import { notAttached, unknownId } from '#backend/tools/server/refusals.ts'
import { typedId } from '#backend/tools/text/tool-ids.ts'
import { ToolError } from '#backend/tools/tool-error.ts'
import type { CreationParts } from './creation-parts.ts'
import {
  findPlace,
  placeId,
  placeName,
  readRepoNames,
  unknownPlace,
  worktreePlaceName,
  type RepoNames,
} from './place-names.ts'
import { sessionStart, type SessionStartRequest } from './session-start.ts'

export interface TaskCreateRequest extends Omit<TaskCreationRequest, 'targets' | 'relationship'> {
  /**
   * The locationId becomes the target's id in taskCreate.
   */
  places?: readonly (Omit<TaskTarget, 'id'> & { locationId: string })[]
  relation?: TaskRelation['relation']
  reason?: string
}

/** A worktree to delete, with the loss that the person was shown and agreed to. */
export interface ApprovedWorktree {
  worktreeId: string
  agreed: AgreedLoss
}

export interface ArchiveCleanup {
  /**
   * Told apart from the worktree itself, since a branch can outlive it.
   */
  deleted: { name: string; branchDeleted: boolean }[]
  kept: { name: string; reason: string }[]
  failures: { worktreeName: string; error: string }[]
}

/** How agents create, archive and bring back tasks, and start and address sessions. Ids are raw, and typed in rows. */
export function createTaskCreationPort(parts: CreationParts) {
  const { db, agent, tasks } = parts

  const named = ({ id, label: name }: SessionRecord) => ({ id, name })

  return {
    async taskCreate(callerSessionId: string, { places = [], relation, reason, ...request }: TaskCreateRequest) {
      const caller = db.getSessionMetadata(callerSessionId)
      // A caller without a task is let through only with the panel scope. An unknown caller has
      // neither and is refused as well.
      if (!caller?.taskId && caller?.scope !== 'panel') throw notAttached()
      const created = await createTaskForAgent(parts, callerSessionId, {
        ...request,
        targets: places.map(({ locationId: id, ...place }) => ({ id, ...place })),
        relationship: { newTaskIs: relation, reason },
      })
      const repoNames = readRepoNames(db)
      // A failure without a repoId passes unchanged. For the others the id alone doesn't tell a
      // folder from a repository, so the database is asked before the id is typed.
      const errors = created.errors.map((failure) => {
        if (!('repoId' in failure)) return failure
        return {
          place: typedId(db.getFsResource(failure.repoId) ? 'folder' : 'repo', failure.repoId),
          error: failure.error,
        }
      })
      // Errors listed by the creation don't fail the call: the new task is answered with the
      // places it got, and `errors` appears only when there are some.
      return {
        id: typedId('task', created.taskId),
        url: entityLink('task', created.taskId),
        name: created.name,
        places: created.targets.map((place) => toPlaceRow(place, repoNames)),
        notes: created.notes.map(({ id, version }) => ({ id: typedId('note', id), version })),
        ...(created.relationship && { relation: created.relationship.newTaskIs }),
        family: true,
        ...(errors.length > 0 && { errors }),
      }
    },

    // Answers undefined for an unknown task and leaves the refusal to the caller.
    taskFacts(taskId: string) {
      const task = db.getTaskSummary(taskId)
      if (!task) return undefined
      const live = agent.listTaskSessions(taskId).filter(({ state }) => isActiveSession({ state }))
      // Filtered from the live sessions, so a busy session is listed in both. One that is still
      // spawning counts as busy too.
      const busy = live.filter(({ state }) => state === 'spawning' || isBusy(state))
      // A hold wins over the stage that the task has reached, and "exploration" stands in when
      // there is neither. A task held as "later" gets the stage "later" and also the `later` flag.
      return {
        id: task.id,
        name: task.name,
        status: task.status,
        stage: task.hold?.kind ?? effectiveStage(db.getTaskStage(taskId)) ?? 'exploration',
        liveSessions: live.map(named),
        ...(busy.length > 0 && { busySessions: busy.map(named) }),
        ...(task.hold?.kind === 'later' && { later: true }),
      }
    },

    /**
     * What a clean-up would delete, and what would be lost. It keeps worktrees in which another task works, and those
     * that the person made by hand.
     */
    async taskArchivePlan(taskId: string, withWorktrees: boolean) {
      const { name: taskName } = requireTask(db, taskId)
      // Without worktrees nothing is inspected, and the plan comes back with an empty list.
      const guards = withWorktrees ? await tasks.inspectTaskWorktrees(taskId) : []
      const repoNames = readRepoNames(db)
      // Both fields come from the same guard: `loss` is for showing, and `agreed` is the form that
      // taskArchive takes back once the person consents. It is drawn up for keeping the branch,
      // which matches lossOf.
      const worktrees = guards
        .filter(({ otherTasks, madeByHand }) => otherTasks.length === 0 && !madeByHand)
        .map((guard) => ({
          worktreeId: guard.worktreeId,
          name: worktreePlaceName(repoNames.get(guard.repoId) ?? guard.repoId, guard.branch),
          loss: lossOf(guard),
          agreed: agreementTo(guard, { deleteBranch: false }),
        }))
      return { taskName, worktrees }
    },

    /**
     * Archives a task. With `cleanup` every session of the task ends, the caller's too; without it the caller goes on.
     */
    async taskArchive(
      callerSessionId: string,
      taskId: string,
      cleanup: boolean,
      approvedWorktrees: readonly ApprovedWorktree[] = [],
    ) {
      const { name, worktreeEntries } = requireTask(db, taskId)
      const row = { id: typedId('task', taskId), name, status: 'archived' as const }
      if (!cleanup) {
        await tasks.archiveTask(taskId, undefined, { exceptSessionId: callerSessionId })
        return { row, cleanup: undefined }
      }
      const idsOf = (worktrees: readonly { worktreeId: string }[]) => worktrees.map(({ worktreeId }) => worktreeId)
      const approvedIds = idsOf(approvedWorktrees)
      // Whatever was not approved is kept by name, so a worktree that the task gained after the
      // plan isn't deleted unasked. With w1, w2 and w3 in the task and w1 approved, w2 and w3 are
      // kept and `confirmed` has w1 alone.
      const keepWorktreeIds = idsOf(worktreeEntries).filter((id) => !approvedIds.includes(id))
      const confirmed = Object.fromEntries(approvedWorktrees.map(({ worktreeId, agreed }) => [worktreeId, agreed]))
      // The clean-up reports through a callback, which this promise turns into something the
      // caller can await.
      const { promise: settled, resolve: onCleanupSettled } = Promise.withResolvers<WorktreeCleanupResult>()
      await tasks.archiveTask(
        taskId,
        { deleteWorktrees: true, confirmed, keepWorktreeIds },
        { deleteMergedBranchesOnly: true, onCleanupSettled },
      )
      // The promise is wrapped in an object on purpose: returned bare from an async function it
      // would be awaited, and the row could not be answered before the clean-up settles.
      return { row, cleanup: settled.then(toArchiveCleanup) }
    },

    async taskUnarchive(_callerSessionId: string, taskId: string) {
      // Called for its check alone; the name and status come from the task after it was brought
      // back.
      requireTask(db, taskId)
      const { name, status } = await tasks.unarchiveTask(taskId)
      return { id: typedId('task', taskId), name, status }
    },

    /** The tasks that hold a worktree, without archived ones. */
    tasksHoldingWorktree: (worktreeId: string): string[] =>
      db.getTasksForWorktree(worktreeId).map(({ taskId }) => taskId),

    // Resolves only places that exist on disk or as a folder record, and throws for the rest: one
    // error for an unknown place, another for a planned one.
    resolvePlace(
      taskId: string,
      argument: string,
      argumentName: string,
    ): { kind: 'repo' | 'folder'; worktreeId: string } {
      const place = findPlace(db, taskId, argument, argumentName)
      if (!place) throw unknownPlace(db, taskId, argument, argumentName)
      // Only a place that is already made has a worktreeId, so the planned kind has to be ruled
      // out first.
      if (place.kind !== 'planned') return { kind: place.kind, worktreeId: place.worktreeId }
      throw new ToolError(
        `${placeName(place, readRepoNames(db))} is not made yet. It is made when a session is started there with session_start.`,
      )
    },

    /** Answers the repository's id of a place that the task plans. */
    resolvePlannedPlace(taskId: string, argument: string): string | undefined {
      // Undefined covers both an unknown place and one that is already made, so it doesn't prove
      // that the place is missing.
      const place = findPlace(db, taskId, argument, 'place')
      return place?.kind === 'planned' ? place.repoId : undefined
    },

    sessionStart: (callerSessionId: string, request: SessionStartRequest) =>
      sessionStart(parts, callerSessionId, request),

    // Sends a message to another session and answers how it arrived. The session's record is read
    // twice: before the send for whether it was busy, and after it for what stands in the way of
    // delivery.
    async sessionPrompt(
      callerSessionId: string,
      sessionId: string,
      { message, interrupt }: { message: string; interrupt?: boolean },
    ) {
      const before = agent.findSessionRecord(sessionId)
      if (!before) throw unknownId('session', sessionId, 'session_list')
      const taskId = db.getSessionMetadata(callerSessionId)?.taskId ?? undefined
      const origin = { kind: 'session', sessionId: callerSessionId, taskId, via: 'session_send' } as const
      // Made here and not by the receiver, so that after a failure the waiting prompts can be
      // searched for exactly this one.
      const promptId = randomUUID()
      const prompt = { text: message, promptId, origin, unattended: true, composer: false }
      // Must be read before the send, which can itself make the session busy.
      const wasBusy = isBusy(before.state)
      try {
        // Interrupting a session that isn't busy is an ordinary send, and the answer then has no
        // `interrupted` flag.
        if (interrupt && wasBusy) await agent.interruptAndSend(sessionId, prompt)
        else await agent.sendPrompt(sessionId, { ...prompt, afterTurn: true })
      } catch (err) {
        // Told of a failure, the sender would send it once more.
        if (!db.getSessionPendingPrompts(sessionId).some((waiting) => waiting.promptId === promptId)) throw err
        // The prompt is still among the waiting ones, so the failure is answered as a delay and
        // not thrown.
        return {
          promptDelivery: 'queued',
          hint: `The session could not start (${errorMessage(err)}), and gets the prompt once it does. Don't send it again; tell the user.`,
        }
      }
      const { launchObstacles, terminalPromptDelivery } = agent.findSessionRecord(sessionId) ?? {}
      const waitsForUser = !launchObstacles && terminalPromptDelivery?.status === 'waiting_for_user'
      // A busy session gives "queued" without an interrupt, and "sent" with `interrupted` when
      // there is one. Launch obstacles give "queued" in either case, and they also rule out
      // "waiting_for_user" above.
      const isQueued = launchObstacles !== undefined || (wasBusy && !interrupt)
      return {
        promptDelivery: waitsForUser ? 'waiting_for_user' : isQueued ? 'queued' : 'sent',
        ...(interrupt && wasBusy && { interrupted: true }),
      }
    },
    sessionRename: (sessionId: string, name: string): Promise<void> => agent.renameSession(sessionId, name),
    sessionArchive: (sessionId: string): Promise<void> => agent.closeSession(sessionId),

    sessionTarget(sessionId: string) {
      // A session can be known to the agent service, to the database or to both. The agent's
      // record is preferred, the stored one fills in, and undefined means that neither has it.
      const [record, stored] = [agent.findSessionRecord(sessionId), db.getSessionMetadata(sessionId)]
      const session = record ?? stored
      if (!session) return undefined
      const taskId = session.taskId ?? null
      // The name is the record's label, then the stored custom name, then the stored label.
      // `customName` comes from the database alone, so it stays undefined for a session without a
      // stored row.
      return {
        name: record?.label ?? stored?.customLabel ?? session.label,
        customName: stored?.customLabel,
        taskId,
        taskName: taskId ? db.getTaskName(taskId) : undefined,
        archived: session.archived,
        terminal: session.strategy === 'terminal',
        // Only the list has those that run outside.
        externallyManaged: !record && agent.listSessions().some(({ id, external }) => id === sessionId && external),
      }
    },
  }
}

export type TaskCreationPort = ReturnType<typeof createTaskCreationPort>

/**
 * The kinds are handled in turn, and what is left is a planned place. It has no path yet, so null
 * is answered, and its row id doubles as the repoId. A repository without a known name shows its
 * raw id.
 */
function toPlaceRow(place: BoundTaskPlace, repoNames: RepoNames) {
  const head = { id: placeId(place), name: placeName(place, repoNames) }
  if (place.kind === 'folder') return { ...head, path: place.path }
  if (place.kind === 'repo') return { ...head, branch: place.branch, path: place.path }
  const { repoId, branch } = place
  return { ...head, planned: true, repoId: head.id, repoName: repoNames.get(repoId) ?? repoId, branch, path: null }
}

/** What deleting a worktree would lose. A branch that is not merged is kept, so its commits are no loss. */
function lossOf({ uncommittedFiles, unpushed }: WorktreeDeletionGuard): WorktreeLoss {
  // Null marks a count that can't be told, unlike a missing field, which means that there is
  // nothing of the kind to lose.
  if (unpushed.kind === 'unavailable') return { uncommittedFiles: null }
  // With 3 uncommitted files and 2 local commits on a detached head, the loss is 3 files and 2
  // unreachable commits. On a branch the same worktree loses only the 3 files. With nothing to
  // lose the object is empty.
  return {
    ...(uncommittedFiles > 0 && { uncommittedFiles }),
    ...(unpushed.kind === 'detached' && unpushed.localCommits !== 0 && { unreachableCommits: unpushed.localCommits }),
  }
}

const toArchiveCleanup = ({ deleted, kept, failures }: WorktreeCleanupResult): ArchiveCleanup => ({
  deleted: deleted.map(({ worktreeName: name, branchDeleted }) => ({ name, branchDeleted })),
  kept: kept.map(({ worktreeName: name, kept: reasons }) => ({ name, reason: reasons.join(', ') })),
  failures: failures.map(({ worktreeName, error }) => ({ worktreeName, error })),
})
