import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { workSettings } from '#contract/settings/values.ts'
import type { AgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import type { ManagerPorts } from '#backend/agents/sessions/manager/manager-ports.ts'
import { reportError } from '#backend/foundation/crash-privacy/crash-reporter.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { wokeNoticeKind } from '#common/tasks/wake.ts'
import type { Telemetry } from '#contract/usage-events.ts'
import type { LinkKind } from '#backend/storage/tables/link-rules.ts'
import { createAiProxyModel } from '#backend/sync/ai/ai-proxy-model.ts'
import type { ModelEndpoints } from '#backend/sync/ai/model-endpoints.ts'
import { QuillmereApiError } from '#backend/sync/ai/model-session.ts'
import type { AttachmentFolders } from '#backend/tasks/attachments/attachment-folders.ts'
import { createTaskAttachments } from '#backend/tasks/attachments/task-attachments.ts'
import { createRecordedRemovals } from '#backend/tasks/cleanup/recorded-removals.ts'
import { createTaskLauncher } from '#backend/tasks/launch/create-task-launcher.ts'
import { getTaskCreatorAgent } from '#backend/tasks/launch/creator-agent.ts'
import { createImportedTasks } from '#backend/tasks/launch/imported-tasks.ts'
import type { LaunchParts } from '#backend/tasks/launch/launch-parts.ts'
import { createSessionTasks } from '#backend/tasks/launch/session-tasks.ts'
import { smartNameTask } from '#backend/tasks/naming/smart-name.ts'
import { createTaskNamer } from '#backend/tasks/naming/task-namer.ts'
import { createDashboardViews } from '#backend/tasks/organising/dashboard-views.ts'
import { createTaskGroups } from '#backend/tasks/organising/task-groups.ts'
import { createTaskOrder } from '#backend/tasks/organising/task-order.ts'
import { createTaskPlaceBinder } from '#backend/tasks/places/session-place.ts'
import { createMergeTargetPeek } from '#backend/tasks/resources/merge-target-peek.ts'
import { createTaskResourceLister } from '#backend/tasks/resources/resource-records.ts'
import { createTaskService } from '#backend/tasks/service/create-task-service.ts'
import { getLinkedTaskHistory } from '#backend/tasks/service/linked-history.ts'
import { backfillPromptItems, createTaskContextStore } from '#backend/tasks/service/task-context-store.ts'
import { installTaskEvents } from '#backend/tasks/service/task-events.ts'
import type { TaskParts } from '#backend/tasks/service/task-parts.ts'
import type { TaskService } from '#backend/tasks/service/task-service.ts'
import { createAutomationStageMarks } from '#backend/tasks/stages/automation-stage-marks.ts'
import { createStageTracker, type TaskHolds } from '#backend/tasks/stages/stage-tracker.ts'
import type { TerminalService } from '#backend/terminals/service/terminal-service.ts'
import { readBranchConventions } from '../onboarding/branch-conventions.ts'
import type { ServiceContext } from '../services.ts'

/** Creates the services for tasks that need no sessions, and that the session manager uses. */
export function createTaskGround(
  { db, onRelease }: ServiceContext,
  { events, git }: Pick<TaskParts, 'events' | 'git'>,
) {
  onRelease(installTaskEvents(db, events))
  const { peekMergeTarget, dispose } = createMergeTargetPeek({ db, git, events })
  onRelease(dispose)
  const noteSeen: ManagerPorts['noteSeen'] = (sessionId) => {
    const taskId = db.getSessionMetadata(sessionId)?.taskId
    // Who has read a session's news knows that its task is back.
    if (taskId) db.clearTaskNotices(taskId, wokeNoticeKind)
  }
  return { ...createTaskResourceLister(db, { peekMergeTarget }), noteSeen }
}

type Passed =
  | 'agent'
  | 'branches'
  | 'catalog'
  | 'events'
  | 'git'
  | 'insights'
  | 'linkSnapshots'
  | 'placeTrust'
  | 'provider'
  | 'pullRequests'
  | 'unbindExternalSessions'

interface Neighbours extends Pick<LaunchParts, Passed | 'runCreatedWorktreeCommands'> {
  telemetry: Telemetry | undefined
  terminal: TerminalService
  launching: AgentLaunching
  folders: AttachmentFolders
  holds: TaskHolds
  modelEndpoints: ModelEndpoints
  listProviders: () => Promise<readonly ProviderSummary[]>
}

/** Creates the services for tasks, for launching them, and for organising them. Building them runs no git. */
export function createTaskServices(context: ServiceContext, neighbours: Neighbours) {
  const { db, dataDir, background, onRelease } = context
  const { telemetry, terminal, launching, folders, holds, modelEndpoints, listProviders, ...passed } = neighbours
  const { agent, events } = passed
  const { getAdapterMap } = launching
  const logger = context.logger.child('tasks')
  const taskContext = createTaskContextStore(db)
  const recordedRemovals = createRecordedRemovals({ db, logger, trash: context.trash })

  const parts = {
    ...passed,
    db,
    dataDir,
    logger,
    taskContext,
    recordedRemovals,
    repoQueue: createKeyedQueue(),
    background,
    track: telemetry?.track,
    terminals: terminal,
    async closeTaskTerminals(taskId, options) {
      const isOwn = (open: { taskId: string | null; agentSessionId?: string }) =>
        open.taskId === taskId && (!options || open.agentSessionId === undefined)
      const busy = options ? await terminal.listBusy(isOwn) : []
      const staying = new Set(busy.map(({ terminalId }) => terminalId)).difference(new Set(options?.mayEnd))
      const ending = terminal.listTerminals().filter((open) => isOwn(open) && !staying.has(open.id))
      await Promise.allSettled(ending.map(({ id }) => terminal.closeTerminalAndWait(id, { force: !options })))
    },
  } satisfies TaskParts
  const tasks = createTaskService(parts)
  const naming = createNaming(parts, tasks, modelEndpoints)
  const launchParts: LaunchParts = {
    ...parts,
    tasks,
    naming,
    getAdapterMap,
    taskAttachments: createTaskAttachments({ db, folders }),
    effectiveAccount: (adapterId, accountId) => launching.accounts.effectiveAccount(adapterId, accountId),
    isSignedIn: async (adapterId, accountId) =>
      launching.authEnv.listNames(adapterId, accountId).length > 0 ||
      (await launching.signIns.isAdapterAuthenticated(adapterId, accountId)) === true,
  }
  const launcher = createTaskLauncher(launchParts)
  onRelease(() => launcher.dispose())
  const taskStages = createStageTracker({ db, events, holds })

  launcher.reconcileLaunchSessions()
  void context.started.then(async () => {
    if (background.aborted || db.isClosed()) return
    backfillPromptItems(db, taskContext, logger)
    await recordedRemovals.sweep()
  })

  async function listProviderHosts(): Promise<Set<string>> {
    const domains = (await listProviders()).flatMap(({ id, connections }) =>
      connections.flatMap(({ domain }) => domain ?? (id === 'github' ? 'github.com' : [])),
    )
    return new Set(domains)
  }

  return {
    tasks,
    taskContext,
    recordedRemovals,
    taskAttachments: launchParts.taskAttachments,
    taskStages,
    automationStageMarks: createAutomationStageMarks(db, taskStages, logger),
    taskGroups: createTaskGroups(parts),
    dashboardViews: createDashboardViews(parts),
    taskOrder: createTaskOrder(parts),
    taskNaming: naming,
    launcher,
    /** The parts with which agents create tasks and start sessions. */
    launchParts,
    sessionTasks: createSessionTasks(launchParts),
    importedTasks: createImportedTasks(launchParts),
    bindTaskDirectory: createTaskPlaceBinder(launchParts),
    getTaskCreatorAgent: (taskId: string) =>
      getTaskCreatorAgent(
        { agent, db, getAdapterMap, activeOrgPolicy: () => launching.organisation.activePolicy() },
        taskId,
      ),
    getLinkedTaskHistory: (kind: LinkKind, urls: string[], claims?: unknown[], redirects?: unknown[]) =>
      getLinkedTaskHistory({ db, listProviderHosts }, kind, urls, claims, redirects),
  }
}

function createNaming(parts: TaskParts, tasks: TaskService, endpoints: ModelEndpoints) {
  return smartNameTask({
    ...parts,
    namer: createTaskNamer(async (taskId) => {
      const endpoint = await endpoints.resolve()
      if (typeof endpoint !== 'object') return endpoint
      const naming = { feature: 'task_name', action: 'generate-taskName', userAgent: 'orvane/1.0', taskId }
      return createAiProxyModel({ ...endpoint, ...naming, log: endpoint.log.child('task-namer') }).createSession()
    }),
    isEnabled: () =>
      endpoints.isConfigured() && parts.db.getSettingParsed(workSettings['tasks.ai-naming'].key) !== false,
    readBranchConventions: async (repoId) => (endpoints.isConfigured() ? readBranchConventions(parts, repoId) : null),
    renameTask: (taskId, name) => tasks.updateTask(taskId, { name }, { addedBy: 'system' }),
    reportAiError(err) {
      // A refusal is the endpoint's matter, and is in the log.
      if (!(err instanceof QuillmereApiError)) reportError(err, { tags: { 'ai.kind': 'title' } })
    },
  })
}
