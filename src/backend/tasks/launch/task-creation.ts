/*
 * Turns an agent's request into a stored task with its places, notes, links and files. Links,
 * targets and the relationship are resolved and checked first, so a refusal there leaves no task.
 * One transaction then writes the core records, and the slower work on folders, places and issues
 * follows while the task is held. From there on, reported failures of places and files are
 * gathered in the answer and the task stays, so the caller must read `errors` to learn what is
 * missing.
 */
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { LaunchLink, PlaceError } from '#common/tasks/launch.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { TaskRelation } from '#common/tasks/task-summary.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { taskRelationEdge } from '#backend/agents/sessions/context/task-relations.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import { requireRepo } from '#backend/repos/catalog/registry.ts'
import type { Provenance } from '#backend/storage/tables/task-worktrees.ts'
import { nameFromPrompt, placeholderTaskName } from '../naming/prompt-name.ts'
import { collectResourceLabels } from '../naming/resource-labels.ts'
import { generateBranchName } from '../places/branch-names.ts'
import { listTaskPlaces, type BoundTaskPlace } from '../places/task-places.ts'
import { insertTask } from '../service/task-edits.ts'
import { TaskRequestRefusal } from '../service/task-errors.ts'
import { prepareTaskFolder } from '../service/task-folders.ts'
import { readIssuesForLaunch } from './issue-notes.ts'
import { attachLaunchLinks, recognizeLinks, resolveLink, storeIssueReads } from './launch-links.ts'
import type { LaunchParts } from './launch-parts.ts'
import { prepareLaunchPlaces } from './launch-places.ts'
import { reportTaskLaunched } from './launch-report.ts'
import { checkPlaceBranchRequest, checkPlaceStrategyRequest, checkTaskRelationRequest } from './task-request-checks.ts'

/** The places that an agent may choose for a new task. It must not switch the person's own folder to another branch. */
export const workingCopies = ['worktree', 'current-branch'] as const

export interface TaskTarget {
  /** The id of a repository or folder. */
  id: string
  branchName?: string
  baseBranch?: string
  /**
   * Left out, it counts as `worktree`. For a folder it changes nothing, since the strategy is then
   * `direct`.
   */
  workingCopy?: (typeof workingCopies)[number]
}

export interface TaskCreationRequest {
  prompt: string
  name?: string
  targets?: readonly TaskTarget[]
  notes?: readonly { content: string; title?: string }[]
  links?: readonly LaunchLink[]
  /** Absolute paths of files, which stay where they are. */
  files?: readonly string[]
  /**
   * Has no effect when the caller's session belongs to no task, since there is nothing to relate
   * the new task to.
   */
  relationship: { newTaskIs?: TaskRelation['relation']; reason?: string }
}

export interface CreatedTask {
  taskId: string
  name: string
  targets: BoundTaskPlace[]
  notes: { id: string; version: number }[]
  relationship?: { newTaskIs: TaskRelation['relation'] }
  /**
   * Failures that did not stop the creation: those of places first, then those of files in the
   * order of the request.
   */
  errors: (PlaceError | { path: string; error: string })[]
}

/**
 * Creates a task for an agent, without starting a session. Its new worktrees are only planned, because many such tasks
 * are never started. The task is related to the caller's, if there is one.
 */
export async function createTaskForAgent(
  parts: LaunchParts,
  callerSessionId: string,
  request: TaskCreationRequest,
): Promise<CreatedTask> {
  const { db, catalog, naming, taskContext, tasks } = parts
  const { prompt, targets = [], files = [] } = request
  const provenance: Provenance = { addedBy: 'agent', sessionId: callerSessionId }
  const links = await recognizeLinks(parts, (request.links ?? []).map(resolveLink))
  const configs = await checkTargets(parts, targets)
  const creator = db.getTaskSummary(db.getSessionMetadata(callerSessionId)?.taskId ?? '')
  // Without a creator the relationship is dropped here, so the check below passes at once and the
  // answer names no relationship.
  const { newTaskIs, reason = null } = creator ? request.relationship : {}
  checkTaskRelationRequest(db, creator && { creatorTaskId: creator.id, newTaskIs })

  const name = request.name?.trim() || nameFromPrompt(prompt) || placeholderTaskName
  // A throw in here, from adding a note for example, also undoes the task row and its planned
  // places, so no half-made task remains.
  const { taskId, notes } = db.transaction(() => {
    const { id: taskId } = insertTask(parts, { name, prompt, projectId: creator?.projectId })
    if (creator) {
      // A creator that chose no relation still gets a link, from its task to the new one and with
      // a null kind.
      const link = newTaskIs
        ? taskRelationEdge(taskId, creator.id, newTaskIs, creator.id)
        : { fromId: creator.id, toId: taskId, kind: null }
      const author = { creatorId: creator.id, addedBy: 'agent', sessionId: callerSessionId }
      db.taskRelationships.insert({ ...link, reason, ...author })
    } else db.recordChatCreatedTask(taskId, callerSessionId)
    for (const config of configs) {
      // Places on a folder or the current branch are prepared after the transaction. A new branch
      // is only recorded as a plan.
      if (config.strategy !== 'new-branch') continue
      // A branch name is generated only if the request gave none, and only after `insertTask`,
      // because it needs the new task's id.
      const { repoId, baseBranch, branchName = generateBranchName(db, { id: taskId, name }, repoId) } = config
      db.saveTaskPlannedPlace(taskId, repoId, withoutUndefined({ branchName, baseBranch, upstreamRemote: 'origin' }))
    }
    return { taskId, notes: (request.notes ?? []).map((note) => taskContext.addItem(taskId, note, { provenance })) }
  })

  // `using` releases the hold when the function ends, by return or by throw, so it covers every
  // await below.
  using _held = tasks.holdTask(taskId)
  await prepareTaskFolder(parts, taskId)
  attachLaunchLinks(parts, taskId, links, provenance)
  const present = configs.filter(({ strategy }) => strategy !== 'new-branch')
  // The two run side by side. A rejection of either ends the function here, before any issue read
  // is stored.
  const [places, issueReads] = await Promise.all([
    prepareLaunchPlaces(parts, taskId, present, { fetchIntent: 'unattended' }, provenance),
    readIssuesForLaunch(parts, links),
  ])
  storeIssueReads(parts, taskId, issueReads)

  // A copy, so that the file errors pushed below stay out of `places.errors`, which goes to the
  // launch report.
  const errors: CreatedTask['errors'] = [...places.errors]
  // A repeated path is bound once. Each file has its own try, so a bad path costs only itself, and
  // a folder ends in the same catch as a failed bind.
  for (const path of new Set(files)) {
    try {
      if (isFolder(path)) throw new Error('Not a regular file.')
      await tasks.bindTaskFsResource(taskId, (await catalog.addFsResource({ path })).id, provenance)
    } catch (err) {
      errors.push({ path, error: errorMessage(err) })
    }
  }

  // Tests the trimmed name as above, so a blank name also leads to a smart name. A name that the
  // agent chose gets none.
  if (!request.name?.trim()) {
    naming.scheduleSmartName({ taskId, prompt, resourceLabels: collectResourceLabels(db, configs, undefined, links) })
  }
  reportTaskLaunched(parts, { taskId, ...places, timings: {} }, { repos: present }, 'agent')
  return {
    taskId,
    name,
    targets: listTaskPlaces(db, taskId),
    notes: notes.map(({ id, version }) => ({ id, version })),
    ...(newTaskIs && { relationship: { newTaskIs } }),
    errors,
  }
}

async function checkTargets({ db, git }: LaunchParts, targets: readonly TaskTarget[]): Promise<RepoConfig[]> {
  // An id is repeated when its first position is not its own. For ids a, b, a the last has index 2
  // but is first found at 0, so `a` is refused.
  const repeated = targets.find(({ id }, index) => targets.findIndex((other) => other.id === id) !== index)
  if (repeated) throw new TaskRequestRefusal(`Two places name ${repeated.id}. Pass each repository or folder once.`)
  const places = targets.map(({ id: repoId, workingCopy, ...branchFields }) => {
    const folder = db.getFsResource(repoId)
    const strategy = folder ? 'direct' : workingCopy === 'current-branch' ? 'main' : 'new-branch'
    return { strategy, repoId, repoPath: (folder ?? requireRepo(db, repoId)).path, ...branchFields } as const
  })
  // Needs no git, so it runs before the loop that does.
  checkPlaceStrategyRequest(places, (id) => `folder:${id}`)
  for (const place of places.filter(({ strategy }) => strategy === 'new-branch')) {
    const refusal = await checkPlaceBranchRequest(git, { id: place.repoId, path: place.repoPath }, place)
    if (refusal) throw new TaskRequestRefusal(refusal)
  }
  return places
}
