import { defaultAgentKeys, parseDefaultAgent } from '#common/agents/selection/starting-agent.ts'
import { workSettings } from '#contract/settings/values.ts'
import { digestToken } from '#backend/account/credential.ts'
import { requireAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { labelOfLogin } from '#backend/agents/launch/accounts.ts'
import type { AgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import { readAgentSettings } from '#backend/agents/launch/agent-settings.ts'
import { agentPresetsKey, parseAgentPresets } from '#common/agents/selection/launch-options.ts'
import type { UnattendedQueue } from '#backend/agents/unattended/unattended-queue.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import type { ItemSearch } from '#backend/providers/data/queries/item-search.ts'
import { createAiTriggers } from '#backend/tasks/automations/ai-triggers.ts'
import type { AutomationParts, RunVerdict } from '#backend/tasks/automations/automation-parts.ts'
import { createAutomationReportQueue } from '#backend/tasks/automations/reports/report-queue.ts'
import { createEventRunner } from '#backend/tasks/automations/runs/event-runner.ts'
import { createRunWaits } from '#backend/tasks/automations/runs/run-waits.ts'
import { readLastUsedAgents, withoutRights } from '#backend/tasks/automations/runs/last-used-agents.ts'
import { createAutomationClient } from '#backend/tasks/automations/service/automation-client.ts'
import { createCloudAutomationService } from '#backend/tasks/automations/service/cloud-service.ts'
import { createLocalAutomationService } from '#backend/tasks/automations/service/local-service.ts'
import type { createAccountServices } from '../accounts/account-services.ts'
import type { ServiceContext } from '../services.ts'
import type { createTaskServices } from './task-services.ts'

type OfOthers = 'linkSnapshots' | 'listCatalogRemotes' | 'resolveRepositoryIdentity' | 'settingsWriter'

interface Neighbours extends Pick<AutomationParts, OfOthers> {
  accounts: ReturnType<typeof createAccountServices>
  taskServices: ReturnType<typeof createTaskServices>
  agent: AgentSessionManager
  launching: AgentLaunching
  searchItems: ItemSearch
  unattended: UnattendedQueue
  /**
   * Settles when the agents of the last run of the back end were found again. Until then, their automation runs would
   * seem ended.
   */
  recovered: Promise<unknown>
}

const passIntervalMs = 15_000

/**
 * Creates the services for automations. These are stored by the account's service if there is one, and otherwise on
 * this machine.
 */
export function createAutomationServices(context: ServiceContext, neighbours: Neighbours) {
  const { db, background, onRelease } = context
  const { accounts, taskServices, agent, launching, searchItems, unattended, recovered, ...passed } = neighbours
  const { launchParts, launcher, taskGroups, automationStageMarks } = taskServices
  const { events } = launchParts
  const logger = context.logger.child('automations')
  const token = () => accounts.holders.getAccessToken()
  const authDigest = () => (token() ? digestToken(token()!.reveal()) : null)
  const warn = (err: unknown) => background.aborted || logger.warn('a pass over the automations failed', { err })

  const local = accounts.apiUrl
    ? undefined
    : createLocalAutomationService({ db, logger, searchItems, now: Date.now, onFired: () => void announce() })
  const client = createAutomationClient(
    local?.service ?? createCloudAutomationService((path, init) => accounts.http.send(path, init, token())),
    context.orbiterRuntime.installId,
  )
  const queue = createAutomationReportQueue({
    db,
    events,
    logger,
    authDigest,
    backend: client,
    clock: { now: Date.now, sleep: (ms, signal) => sleep(ms, { signal, onAbort: 'resolve' }) },
    listTaskSessions: agent.listTaskSessions,
    onRunCompleted: automationStageMarks.markDone,
  })

  /**
   * The facts by which an automation gets an agent. One that names none gets the default agent or the one that was used
   * last, as a new task does.
   */
  const readAgentGround: AutomationParts['readAgentGround'] = () => {
    const startsWithDefault = db.getSettingParsed(workSettings['tasks.starting-agent'].key) === 'default'
    const byDefault = startsWithDefault && parseDefaultAgent(db.getSettingParsed(defaultAgentKeys.tasks))
    const agents = [...launching.getAdapterMap().values()].filter(({ id }) => readAgentSettings(db, id).enabled)
    const { is } = launching.loginShell.environment()
    // Until the login shell has told which programs there are, the start of any waits for that.
    const isKnown = is === 'told' || is === 'waived'
    return {
      agents,
      defaults: withoutRights(byDefault || readLastUsedAgents(db, agents), agents),
      firstChoice: agents.find((adapter) => !isKnown || launching.programs.isInstalled(adapter))?.id ?? null,
      presets: parseAgentPresets(db.getSettingParsed(agentPresetsKey)),
      orgPolicy: launching.organisation.activePolicy(),
    }
  }

  async function judgeLaunch(adapterId: string, accountId: string | null): Promise<RunVerdict> {
    const adapter = requireAdapter(launching.getAdapterMap(), adapterId)
    const verdict = await launching.gate.judgeUnwatched(adapter, accountId)
    if (verdict.is !== 'refuse' || verdict.obstacles[0].fact !== 'signIn') return verdict
    return { is: 'signed-out', agentLabel: labelOfLogin(launching.accounts, adapter, accountId) }
  }

  const waits = createRunWaits(events)
  const ofTasks = { ...launchParts, ...passed, agent, launcher, taskGroups, readAgentGround, judgeLaunch }
  const runner = createEventRunner({
    ...ofTasks,
    logger,
    client,
    queue,
    unattended,
    authDigest,
    waits,
    onRoom: () => runEvents(),
  })
  const ready = Promise.allSettled([context.started, recovered])
  let lastPass: Promise<unknown> = ready
  let isPassWaiting = false

  /** Begins the runs that wait. Only one pass runs at a time, and at most one more waits behind it. */
  function runEvents(): Promise<unknown> {
    if (isPassWaiting) return lastPass
    isPassWaiting = true
    lastPass = lastPass
      .then(() => {
        isPassWaiting = false
        return background.aborted || !(local ?? token()) ? undefined : runner.run()
      })
      .catch(warn)
    return lastPass
  }

  async function tick(): Promise<void> {
    await ready
    if (background.aborted) return
    const settling = queue.reconcile()
    void runEvents()
    await Promise.all([settling, local?.fireDue()]).catch(warn)
  }

  async function announce(): Promise<void> {
    if (background.aborted) return
    void runEvents()
    await client.listTriggers().then((triggers) => events.emit('ai-triggers-changed', { triggers }), warn)
  }

  /**
   * Tasks with a working agent. One that an automation has marked as done isn't done while an agent works on it again.
   */
  const running = new Set<string>()
  const stopListening = listen(events, {
    'state-changed'({ id, state, taskId }) {
      if (state !== 'running') unattended.look()
      if (state !== 'running' || !taskId) running.delete(id)
      else if (!running.has(id)) {
        running.add(id)
        void automationStageMarks.clearForSession(id)
      }
    },
  })

  const stopFollowing = launching.gate.onChange(runEvents)
  const timer = setInterval(() => void tick(), passIntervalMs).unref()
  void tick()
  // The sessions that a shutdown lets go of must not pass for ended ones.
  background.addEventListener('abort', () => queue.dispose())
  onRelease(() => {
    clearInterval(timer)
    stopListening()
    stopFollowing()
    runner.dispose()
  })

  const onChanged = () => {
    void tick()
    return announce()
  }
  return { aiTriggers: createAiTriggers({ db, agent, client, queue, waits, onChanged }) }
}
