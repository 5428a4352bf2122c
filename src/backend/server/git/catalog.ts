/*
 * Connects the repository catalogue with the git, session and terminal services it is given, and
 * registers the clean-up of its parts with onRelease as they are built. One shared set of parts
 * goes to the catalogue, its remotes, discovery and the commands. Session events then drive the
 * rest: when a turn ends, discovery is told and the checkout's branch activity is noted. Discovery
 * must exist before the watching is set up, because opened paths are reported to it, but it starts
 * only once the context has started.
 */
import { isBusy } from '#common/session/state.ts'
import type { AgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import { announceCatalogChanges } from '#backend/repos/catalog/announcer.ts'
import type { CatalogParts } from '#backend/repos/catalog/catalog-parts.ts'
import { createCatalogRemotes } from '#backend/repos/catalog/catalog-remotes.ts'
import { createCatalog } from '#backend/repos/catalog/catalog.ts'
import { createManualRuns } from '#backend/repos/commands/manual-runs.ts'
import { createSetupCommands } from '#backend/repos/commands/setup-commands.ts'
import { createWorktreeDiscovery } from '#backend/repos/discovery/discovery.ts'
import { installTaskPushWatch, type PushWatcher } from '#backend/repos/discovery/push-watch.ts'
import { branchesInDatabase, keysInRepository } from '#backend/repos/identity/branch-facts.ts'
import { createIdentities } from '#backend/repos/identity/identity.ts'
import { createAttendanceGate } from '#backend/repos/interest/attendance.ts'
import { createBranchActivity } from '#backend/repos/interest/branch-activity.ts'
import { holdBusyCheckouts, isActiveSession } from '#backend/repos/interest/holders.ts'
import { resolveCheckoutRoots } from '#backend/repos/interest/wanted-checkouts.ts'
import { createWatchInterest } from '#backend/repos/interest/watch-interest.ts'
import type { RemovedWorktrees } from '#backend/repos/worktrees/removed/removed-worktrees.ts'
import type { GitCostLog } from '#backend/repos/library/git-cost-log.ts'
import { updatesOfBranches } from '#backend/sync/engine/renamed-branch.ts'
import { claimWorktreeLock } from '#backend/tasks/locks/worktree-locks.ts'
import { recordWorktreeInRegistry } from '#backend/tasks/locks/worktree-registry.ts'
import type { TerminalService } from '#backend/terminals/service/terminal-service.ts'
import type { ServiceContext } from '../services.ts'
import { createCommandRunTelemetry } from '../watchers/command-runs.ts'
import { readToolEnvironment } from './git-library.ts'
import { installUpdateExpiry } from './update-expiry.ts'

/**
 * These exist before the catalogue is built. The catalogue calls into them through callbacks, and
 * gives the cost log its sources later.
 */
interface Neighbours extends Pick<CatalogParts, 'lib' | 'git' | 'events' | 'insights' | 'placeTrust' | 'telemetry'> {
  removed: Pick<RemovedWorktrees, 'branchFacts'>
  agent: AgentSessionManager
  terminal: TerminalService
  launching: AgentLaunching
  gitCost: GitCostLog
  breadcrumbDir: string
  pushWatcher: PushWatcher
  lastProviderServedAt: () => number | undefined
}

/**
 * Creates the catalogue of repositories, and the services that keep it and the pages consistent with the disk. Building
 * them runs no git.
 */
export function createCatalogServices(context: ServiceContext, neighbours: Neighbours) {
  const { db, background: aborted, onRelease } = context
  const { lib, git, removed, events, placeTrust, telemetry, agent, terminal, launching, breadcrumbDir } = neighbours
  const logger = context.logger.child('repos')
  const identities = createIdentities({
    db,
    lib,
    events,
    branchFacts: [
      keysInRepository(lib),
      branchesInDatabase(db),
      updatesOfBranches({ lib, events }),
      removed.branchFacts,
    ],
    // The terminals are told first, and the promise settles once the agents have followed, too.
    async moveWhatRuns(formerWorktreeId, worktree) {
      terminal.followWorktree(formerWorktreeId, worktree)
      await agent.followWorktree(formerWorktreeId, worktree)
    },
  })
  // isInUse is a function declaration, so it can be put in here above its own text.
  const parts = { db, lib, git, identities, events, logger, placeTrust, telemetry, aborted, isInUse }

  // An active session or a terminal that hasn't exited is enough. Terminals that have exited may
  // still be listed, so they are left out by their flag.
  function isInUse(id: string) {
    const hasSession = agent.listOpenSessions().some((session) => session.repoId === id && isActiveSession(session))
    return hasSession || terminal.listTerminals().some(({ repoId, exited }) => repoId === id && !exited)
  }

  installUpdateExpiry(context, lib)
  onRelease(announceCatalogChanges(parts))
  const catalog = createCatalog({
    ...parts,
    insights: neighbours.insights,
    removeSessionsOfRepo: (id) => agent.removeRepositorySessions(id),
    async closeTerminalsForRepo(repoId) {
      await Promise.all([terminal.closeTerminalsForRepo(repoId), agent.closeUntrackedAgentTerminals({ repoId })])
    },
    // Sessions in a folder carry the resource's id as their repoId. Active ones are stopped before
    // the terminals close, and if one can't be stopped, the failure is passed on and the terminals
    // stay open.
    async endWorkInFolder(resourceId) {
      const sessions = agent.listOpenSessions().filter(({ repoId }) => repoId === resourceId)
      await Promise.all(sessions.filter(isActiveSession).map(({ id }) => agent.stopSession(id)))
      await terminal.closeTerminalsForRepo(resourceId)
    },
  })
  const catalogRemotes = createCatalogRemotes(parts)
  onRelease(catalogRemotes.dispose)

  const discovery = createWorktreeDiscovery({
    ...parts,
    breadcrumbDir,
    claimLock: (request) => claimWorktreeLock(parts, request),
    restSessions: agent.restWhereFolderIsGone,
    recordAsAgents: (repoId, worktree, sessionId) =>
      recordWorktreeInRegistry(db, logger, repoId, worktree, 'agent', sessionId),
  })
  // Nothing waits for this, so building returns at once and discovery begins later.
  void context.started.then(() => {
    // An early shutdown ends the wait, too.
    if (!context.background.aborted && !db.isClosed()) discovery.start()
  })
  onRelease(() => discovery.dispose())
  onRelease(installTaskPushWatch(parts, neighbours.pushWatcher))

  // This needs discovery, which hears of each path that is accessed.
  const { attendance, interest, branchActivity } = watchWhatIsInUse(context, neighbours, discovery)
  // Ids of the sessions that were busy at their last state change. They turn a stream of states
  // into single ends of turns.
  const working = new Set<string>()
  onRelease(
    listen(events, {
      'state-changed'(session) {
        // For the states busy, busy, idle, idle, the id is added once, the first idle deletes it
        // and ends the turn, and the second finds nothing to delete. A session that was never seen
        // busy ends no turn.
        if (isBusy(session.state)) working.add(session.id)
        else if (working.delete(session.id)) {
          discovery.onTurnEnded(session)
          // A session whose folder belongs to no known checkout gives no root, and then no branch
          // activity is noted.
          const root = resolveCheckoutRoots(db)(session.worktreePath)
          if (root) branchActivity.agentActivity(root)
        }
      },
    }),
  )

  async function getEnvironment() {
    // Read again at each call. Where both define a variable, the tools' value wins over that of
    // this process.
    const tools = await readToolEnvironment(launching)
    return { ...process.env, ...tools }
  }
  // The dispose function is taken out, so that repoCommands doesn't expose it to callers; it runs
  // on release.
  const { dispose: stopTracking, ...manualRuns } = createManualRuns({ ...parts, terminal })
  onRelease(stopTracking)
  // Without telemetry, command runs aren't watched for it at all.
  if (telemetry) onRelease(createCommandRunTelemetry({ db, events, telemetry }))
  const repoCommands = { ...manualRuns, ...createSetupCommands({ ...parts, getEnvironment }) }

  return { catalog, catalogRemotes, discovery, attendance, interest, repoCommands }
}

/**
 * Builds the attendance gate first, since the watch interest takes it, and then lets the cost log
 * and the busy checkouts use the interest. Each part that needs an end is registered for release
 * right after it is made.
 */
function watchWhatIsInUse(
  { db, logger: rootLogger, onRelease }: ServiceContext,
  neighbours: Neighbours,
  discovery: Pick<ReturnType<typeof createWorktreeDiscovery>, 'onOpened'>,
) {
  const { lib, git, events, agent, terminal, gitCost, lastProviderServedAt } = neighbours
  const logger = rootLogger.child('watch')
  // Evaluated whenever the gate asks, so it reflects the sessions open at that moment.
  const hasLiveSessions = () => agent.listOpenSessions().some(isActiveSession)
  const attendance = createAttendanceGate({ hasLiveSessions, lastProviderServedAt, logger })
  onRelease(() => attendance.dispose())
  // While attended, the gate looks for itself.
  const noteSessions = () => attendance.isAttended() || attendance.presenceMayHaveChanged()
  onRelease(listen(events, { 'state-changed': noteSessions, 'sessions-changed': noteSessions }))

  const branchActivity = createBranchActivity({ lib, log: logger })
  const interest = createWatchInterest({
    db,
    lib,
    events,
    logger,
    attendance,
    readSignals: git.worktreeSignals,
    // One access serves two purposes: it counts as activity on the branch, and it lets discovery
    // react to the opened path.
    onAccessed(path) {
      branchActivity.accessed(path)
      discovery.onOpened(path)
    },
    onModified: branchActivity.modified,
  })
  onRelease(() => interest.dispose())
  // The cost log was created before the interest existed, so it gets these sources afterwards.
  gitCost.attach({ inUseRepos: interest.inUseRepos, watchUsage: () => interest.watchUsage() })
  // Sessions and terminals are passed as functions, so that the holder can read the current lists
  // whenever it needs them and not just those from start-up.
  onRelease(
    holdBusyCheckouts({
      events,
      hold: interest.hold,
      resolveCheckoutRoots: () => resolveCheckoutRoots(db),
      listSessions: () => agent.listOpenSessions(),
      listTerminals: () => terminal.listTerminals(),
    }),
  )
  return { attendance, interest, branchActivity }
}
