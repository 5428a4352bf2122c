import { randomUUID } from 'node:crypto'
import { CodedError } from '#common/server/coded-error.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { LaunchTaskInput, TaskLaunchPhaseEvent } from '#common/tasks/launch.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { validateAttachments } from '#backend/storage/attachments/attachment-records.ts'
import { claimTaskWorktreeLocks } from '../locks/task-locks.ts'
import { nameFromPrompt, placeholderTaskName } from '../naming/prompt-name.ts'
import { collectResourceLabels } from '../naming/resource-labels.ts'
import { checkBranchNames } from '../places/branch-names.ts'
import { findHome, type SessionHome } from '../places/task-places.ts'
import { bindFsResource } from '../service/task-bindings.ts'
import { insertTask } from '../service/task-edits.ts'
import { requireTask, TaskRequestRefusal } from '../service/task-errors.ts'
import { prepareTaskFolder } from '../service/task-folders.ts'
import { toTaskSummary } from '../service/task-summary.ts'
import { holdForStart } from './hold-task.ts'
import { readIssuesForLaunch } from './issue-notes.ts'
import {
  attachLaunchLinks,
  recognizeLinks,
  resolveLaunchLinks,
  storeIssueReads,
  type ResolvedLink,
} from './launch-links.ts'
import type { LaunchParts } from './launch-parts.ts'
import {
  keepFailedPlaces,
  listPlannedConfigs,
  planNewWorktrees,
  prepareLaunchPlaces,
  toAggregateError,
} from './launch-places.ts'
import { reportTaskLaunched } from './launch-report.ts'
import { addPromptDraft } from './prompt-draft.ts'
import { createSessionStarts, type TaskSessionRequest } from './session-starts.ts'
import { adoptStagedUploads, withCopies } from './staged-uploads.ts'
import type { Launch, LaunchOptions, TaskLauncher } from './task-launcher.ts'

/** A launch that has passed its checks. */
interface LaunchPlan {
  taskId: string
  /** The id of the session that is started. */
  sessionId: string
  launchKey: string
  input: LaunchTaskInput
  links: ResolvedLink[]
  options: LaunchOptions
  /** Set when the last back end was killed while it launched this. */
  isResumed?: true
}

/** A launch as it is stored until its session has the prompt, under the session's id. */
type BegunLaunch =
  | { taskId: string; input: LaunchTaskInput; options: LaunchOptions }
  /** The form after the places were prepared. */
  | { taskId: string; request: TaskSessionRequest }

/**
 * Launches tasks. The order of steps keeps the prompt safe: check everything; store the task with its prompt; copy its
 * uploads; prepare the places; only then delete the uploads, answer, and start the agent. A failure before the answer
 * also removes a new task, and leaves the caller everything that is needed to send the same launch again. A launch that
 * a crash has interrupted continues at the next start, because the caller has seen the task by then and no longer has
 * the prompt.
 */
export function createTaskLauncher(launchParts: LaunchParts): TaskLauncher & { dispose(): void } {
  const parts = { ...launchParts, logger: launchParts.logger.child('launchTask') }
  const { db, events, logger, naming, taskAttachments, tasks } = parts
  const starts = createSessionStarts(parts)
  /**
   * Launches that are being prepared. A page without an answer sends the same launch again, and must not get a second
   * session.
   */
  const preparing = new Map<string, { asked: string; launch: Promise<Launch> }>()
  const marks = new Set<{ taskId: string }>()
  const noteBegun = (sessionId: string, launch: BegunLaunch) => db.noteBegunWork('launch', sessionId, launch)
  const isLaunching = (taskId: string) => marks.values().some((mark) => mark.taskId === taskId)

  /** Shows the task as launching, until the answered functions of all its launches were called. */
  function markLaunching(taskId: string): () => void {
    const mark = { taskId }
    marks.add(mark)
    db.updateTask(taskId, { hasLaunchSession: true })
    return () => {
      marks.delete(mark)
      if (!isLaunching(taskId) && !db.isClosed()) db.clearTaskLaunchSession(taskId)
    }
  }

  const reportPhase = ({ taskId, launchKey }: LaunchPlan, phase: TaskLaunchPhaseEvent['phase']) =>
    events.emit('task-launch-phase', { taskId, phase, launchKey })

  function checkInput(input: LaunchTaskInput): void {
    const { adapterId, repos, fileResourceIds = [] } = input
    repos.forEach(checkBranchNames)
    if (adapterId && !parts.getAdapterMap().has(adapterId)) {
      throw new CodedError('unknown_adapter', `Orvane knows no agent ${adapterId}. Pick another.`, {
        kind: 'not-found',
      })
    }
    const missing = fileResourceIds.find((id) => !db.getFsResource(id))
    if (missing) throw new TaskRequestRefusal(`No fs resource: ${missing}`)
  }

  async function run(plan: LaunchPlan): Promise<Launch> {
    const { taskId, input, links } = plan
    const isNew = db.getTaskName(taskId) === undefined
    const { held, unmark } = db.transaction(() => {
      const { prompt = '', projectId } = input
      if (isNew) {
        insertTask(parts, { id: taskId, name: nameOf(input, links), prompt, projectId })
        planNewWorktrees(db, taskId, input.repos)
        noteBegun(plan.sessionId, { taskId, input, options: { ...plan.options, launchKey: plan.launchKey } })
      }
      const held = holdForStart(parts, taskId)
      return { held, unmark: input.adapterId ? markLaunching(taskId) : () => {} }
    })
    reportPhase(plan, 'preparing')

    // A session that is started meanwhile waits for the worktrees, or learns that the task is gone.
    const { request, ...answer } = await tasks.withPlannedPlaces(taskId, async () => {
      try {
        using _held = held
        return await prepare(plan, isNew)
      } catch (err) {
        unmark()
        if (!parts.background.aborted && !db.isClosed()) db.endBegunWork(plan.sessionId)
        if (isNew && !db.isClosed()) {
          // A deletion takes along the files that no other task has, and the launch could not be sent again.
          for (const resourceId of input.fileResourceIds ?? []) db.unbindTaskFsResource(taskId, resourceId)
          await tasks.deleteTasks([taskId])
        }
        reportPhase(plan, 'failed')
        throw err
      }
    })

    if ((isNew || plan.isResumed) && !input.taskName?.trim()) scheduleName(plan)
    if (!request) reportPhase(plan, 'prepared')
    const task = toTaskSummary(requireTask(db, taskId))
    return {
      result: { task, ...answer, ...(request && { sessionId: request.sessionId }) },
      session: request ? starts.start(request).finally(unmark) : Promise.resolve({ kind: 'no-agent' }),
    }
  }

  async function prepare(plan: LaunchPlan, isNew: boolean) {
    const { taskId, input, options } = plan
    const { provenance = {}, fetchIntent = 'user', launchedBy = 'user' } = options
    const { attachments: carried = [], draftAttachments = [], stagedFiles = [], fileResourceIds = [] } = input
    const clock = startClock()
    const links = await recognizeLinks(parts, plan.links)
    const issueReads = readIssuesForLaunch(parts, links)

    await prepareTaskFolder(parts, taskId)
    attachLaunchLinks(parts, taskId, links, provenance)
    for (const resourceId of fileResourceIds) bindFsResource(parts, taskId, resourceId, provenance)
    const uploads = await adoptStagedUploads(parts, taskId, carried, [...stagedFiles, ...draftAttachments])
    validateAttachments(uploads.attachments)
    clock.lap('taskMs')

    const asked = input.repos.length > 0 || !input.adapterId ? input.repos : listPlannedConfigs(db, taskId)
    const repos = plan.isResumed ? asked.filter(({ repoId }) => !findHome(db, taskId, repoId)) : asked
    const { outcomes, ...places } = await prepareLaunchPlaces(parts, taskId, repos, { fetchIntent }, provenance)
    const { worktrees, errors } = places
    const hasFailed = errors.length > 0 && worktrees.length === 0
    if (errors.length > 0 && !(hasFailed && isNew)) keepFailedPlaces(db, taskId, repos, errors)
    const needsOneOfThem = input.repos.length > 0 && !plan.isResumed
    if (hasFailed && (needsOneOfThem || !findHome(db, taskId))) throw toAggregateError(errors)
    clock.lap('placesMs')

    storeIssueReads(parts, taskId, await issueReads)
    clock.lap('issuesMs')

    const home = plan.isResumed ? findHome(db, taskId, input.repos[0]?.repoId) : worktrees[0]
    const request = await toSessionRequest(plan, home, uploads.attachments)
    db.transaction(() => {
      keepDraft(plan, withCopies([...draftAttachments, ...(request ? [] : carried)], uploads.copies), isNew)
      if (request) noteBegun(request.sessionId, { taskId, request })
      else db.endBegunWork(plan.sessionId)
    })
    for (const path of uploads.copies.keys()) await taskAttachments.discardStaged(path).catch(() => {})

    const timings = clock.stop()
    reportTaskLaunched(parts, { taskId, ...places, timings, outcomes }, { ...input, repos }, launchedBy)
    const { stagedMissing } = uploads
    return { request, ...places, timings, ...(stagedMissing.length > 0 && { stagedMissing }) }
  }

  async function toSessionRequest(
    { taskId, sessionId, launchKey, input, options }: LaunchPlan,
    firstPlace: SessionHome | undefined,
    attachments: PromptAttachment[],
  ): Promise<TaskSessionRequest | undefined> {
    const { adapterId, accountId, strategy, overrides, preset, prompt = '', source, startedFrom } = input
    if (!adapterId) return undefined
    const place = input.homeMode === 'task-folder' ? undefined : (firstPlace ?? findHome(db, taskId))
    const { repoId = '', worktreeId = '', worktreePath = await tasks.ensureTaskFolder(taskId) } = place ?? {}
    return {
      taskId,
      sessionId,
      launchKey,
      adapterId,
      accountId,
      strategy,
      overrides,
      preset,
      repoId,
      worktreeId,
      worktreePath,
      initialPrompt: prompt,
      initialPromptId: randomUUID(),
      initialPromptOrigin: options.promptOrigin,
      composerFirstTurn: !options.promptOrigin,
      attachments,
      origin: source ? 'from-session' : 'task-launch',
      sourceSessionId: source?.sessionId,
      startedFrom,
    }
  }

  /** Keeps a prompt that is sent to no agent in the task's composer. */
  function keepDraft({ taskId, input, isResumed }: LaunchPlan, attachments: PromptAttachment[], isNew: boolean): void {
    const isTaskPrompt = isNew || isResumed
    const text = input.draftPrompt ?? ((!input.adapterId && !isTaskPrompt && input.prompt) || '')
    if (text === '' && attachments.length === 0) return
    const draftId = db.getTaskDraft(taskId, '') ? randomUUID() : ''
    addPromptDraft(parts, { taskId, draftId }, { text, attachments })
  }

  function scheduleName({ taskId, input, links }: LaunchPlan): void {
    const { text, resourceLabels = [] } = input.taskNameContext ?? {}
    const [first, ...others] = links
    const labels = input.issueLink
      ? collectResourceLabels(db, input.repos, first, others)
      : collectResourceLabels(db, input.repos, undefined, links)
    const prompt = text || input.prompt || input.draftPrompt || ''
    naming.scheduleSmartName({ taskId, prompt, resourceLabels: [...new Set([...labels, ...resourceLabels])] })
  }

  const launch: TaskLauncher['launch'] = async (given, options = {}) => {
    const { connectionTransport: _transport, ...asked } = given
    const input = { ...asked, repos: withoutRepeats(asked.repos) }
    const links = resolveLaunchLinks(input)
    checkInput(input)
    const { taskId = randomUUID() } = input
    const key = JSON.stringify(input)
    // Another launch into the task may still be rolled back, task and all.
    for (let other = preparing.get(taskId); other; other = preparing.get(taskId)) {
      if (other.asked === key) return other.launch
      await other.launch.catch(() => {})
    }
    const plan = {
      taskId,
      sessionId: randomUUID(),
      launchKey: options.launchKey ?? randomUUID(),
      input,
      links,
      options,
    }
    const launched = run(plan).finally(() => preparing.delete(taskId))
    preparing.set(taskId, { asked: key, launch: launched })
    return launched
  }

  /** Launches that the last back end did not finish. Their tasks show as launching from the start. */
  const cutOff = db.listCutOffWork<BegunLaunch>('launch').flatMap(({ id: sessionId, details }) => {
    const { taskId } = details
    if ((db.getTaskSummary(taskId)?.status ?? 'archived') === 'archived') {
      db.endBegunWork(sessionId)
      return []
    }
    const isStarting = 'request' in details || details.input.adapterId !== undefined
    const unmark = isStarting ? markLaunching(taskId) : () => {}
    // Git may have been stopped before it locked a worktree that the task has already.
    const claimLocks = () => void claimTaskWorktreeLocks(parts, taskId, 'launchTask')
    if ('request' in details) {
      return async () => {
        claimLocks()
        await starts.resume(details.request).finally(unmark)
      }
    }

    const { input, options } = details
    return async () => {
      claimLocks()
      try {
        const { launchKey = randomUUID() } = options
        const links = resolveLaunchLinks(input)
        await run({ taskId, sessionId, launchKey, input, links, options, isResumed: true })
      } catch (err) {
        logger.warn('a launch that was cut off could not go on', { taskId, err })
      }
      unmark()
    }
  })

  return {
    launch,
    async resumeCutOff() {
      await Promise.all(cutOff.splice(0).map((resume) => resume()))
    },
    async expand({ repoConfig, ...input }, options) {
      requireTask(db, input.taskId)
      return launch({ ...input, repos: [repoConfig] }, options)
    },
    listStartFailures: starts.listStartFailures,
    retry: (taskId, failureId, launchKey = randomUUID()) =>
      starts.retry(taskId, failureId, launchKey, (request) => {
        const unmark = markLaunching(taskId)
        return starts.start(request).finally(unmark)
      }),
    cancelSignInWait: starts.cancelSignInWait,
    reconcileLaunchSessions(only) {
      try {
        starts.prune()
        for (const taskId of db.listTaskIdsWithLaunchSession()) {
          if ((only ?? taskId) === taskId && !isLaunching(taskId)) db.clearTaskLaunchSession(taskId)
        }
      } catch (err) {
        logger.warn('reconciling launch sessions failed', { err })
      }
    },
    dispose: starts.dispose,
  }
}

/** The name of the new task. A prompt that is only an address says less than the title of the linked item. */
function nameOf({ taskName, taskNameContext, prompt, draftPrompt }: LaunchTaskInput, links: ResolvedLink[]): string {
  const text = taskNameContext?.text || prompt || draftPrompt || ''
  const [{ title, identifier } = {}] = links.filter(({ kind }) => kind === 'issue' || kind === 'pr')
  const ofLink = nameFromPrompt(title ?? '')
  const ofPrompt = nameFromPrompt(text.replace(/https?:\/\/\S+/g, ''))
  const reference = identifier?.replace(/^(?=\d+$)/, '#')
  return taskName?.trim() || ofLink || ofPrompt || reference || nameFromPrompt(text) || placeholderTaskName
}

const withoutRepeats = (repos: readonly RepoConfig[]) => [
  ...new Map(repos.map((config) => [JSON.stringify(config), config])).values(),
]

function startClock() {
  const timings: Record<string, number> = {}
  const startedAt = performance.now()
  let last = startedAt
  return {
    lap(step: string) {
      const now = performance.now()
      timings[step] = Math.round(now - last)
      last = now
    },
    stop: () => ({ ...timings, totalMs: Math.round(performance.now() - startedAt) }),
  }
}
