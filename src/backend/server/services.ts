/*
 * Builds the back end's whole graph of services in one synchronous pass and returns it as a single
 * record. Collaborators are passed in as arguments; where two services need each other, the one
 * built first gets an arrow function that reads the later constant when called, so such a callback
 * must not run before that constant is assigned. State is shared through the database, the event
 * emitter and objects handed to several services, such as the attachment folders. Releases are
 * registered beside what they end and run in reverse order. Towards the end, recovery of earlier
 * sessions and terminals starts, and it goes on after the record is returned.
 */
import { publicDomainOf } from '#common/providers/integration-ids.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { TerminalChannelService } from '#contract/desktop-channels/terminal-traffic.ts'
import type { Telemetry } from '#contract/usage-events.ts'
import { createApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import { createArtifactPreview } from '#backend/agents/sessions/artifacts/artifact-preview.ts'
import { createUnattendedQueue } from '#backend/agents/unattended/unattended-queue.ts'
import { createInboxService } from '#backend/agents/sessions/inbox/inbox-service.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import { createSnippetRuns } from '#backend/agents/sessions/snippets/snippet-runs.ts'
import { createTerminalSubmissionRecovery } from '#backend/agents/sessions/submissions/submission-recovery.ts'
import { listBuiltInAgents } from '#backend/agents/adapters/built-in.ts'
import { createAgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import { createSettingsCipher } from '#backend/agents/launch/settings-cipher.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { installScopeLogger } from '#backend/foundation/logging/log-scope.ts'
import { createHttpClient } from '#backend/providers/clients/core/http-client.ts'
import { createHostClocks } from '#backend/providers/data/metering/host-clocks.ts'
import { createRequestQuota } from '#backend/providers/data/backend/quota.ts'
import { createRequestCounter } from '#backend/providers/data/cadence/pacing.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { createSettingsWriter } from '#backend/storage/settings-writer.ts'
import { attachmentFolders } from '#backend/tasks/attachments/attachment-folders.ts'
import { createCommentLines } from '#backend/tasks/review-items/comment-lines.ts'
import { createReviewItems } from '#backend/tasks/review-items/review-items.ts'
import { createStoredPlaces } from '#backend/agents/sessions/manager/ports/stored-places.ts'
import { createTaskSyncFacts } from '#backend/sync/engine/task-sync-facts.ts'
import { createTerminalService } from '#backend/terminals/service/terminal-service.ts'
import { createActionJournal } from '#backend/tools/server/action-journal.ts'
import { createAccountServices } from './accounts/account-services.ts'
import { createCopilotSignIn } from './agents/copilot-device-auth.ts'
import { createMcpServers } from './agents/mcp-servers.ts'
import { createAgentAccountServices, endingUsageSubscriptions } from './agents/agent-accounts.ts'
import { createObserving, type Observing } from './agents/observing.ts'
import { createOrbiters, maintainOrbiterRuntimes } from './agents/orbiters.ts'
import { createSessions, type Sessions } from './agents/sessions.ts'
import { trackTerminalAgentProcesses } from './agents/terminal-processes.ts'
import { createTranscriptServices } from './agents/transcripts.ts'
import { createSessionAttribution, stopWhatRunsIn } from './git/agents-in-worktrees.ts'
import { createBatchSyncEngine, createBranchSyncServices } from './git/branch-syncs.ts'
import { createComposeServices } from './git/compositions.ts'
import { createCatalogServices } from './git/catalog.ts'
import { followFileChanges } from './git/file-changes.ts'
import { openGitLibrary, readToolEnvironment } from './git/git-library.ts'
import { createCheckoutFinisher, finishCutOffChanges } from './git/cut-off-changes.ts'
import { createGitServices } from './git/git-service.ts'
import { createInventoryServices } from './git/inventories.ts'
import { createSessionCatchUp } from './git/worktree-catch-up.ts'
import type { GroupResultHooks } from './handlers/bind.ts'
import { createHostServices } from './host/host-services.ts'
import type { ServerRuntimeOptions } from './lifecycle/runtime-options.ts'
import { meterProviderHttp } from './providers/metered-http.ts'
import { createProviderActions, createVisibilityServices } from './providers/provider-actions.ts'
import { createProviderData, type ProviderData } from './providers/provider-data.ts'
import { createProviderServices } from './providers/provider-services.ts'
import { followMessageLanguage } from './providers/message-language.ts'
import { createLinkRefreshers } from './refreshers/link-refreshers.ts'
import { createAutomationServices } from './tasks/automation-services.ts'
import { createContentServices } from './tasks/content-services.ts'
import { resumeCutOffWork } from './tasks/cut-off-work.ts'
import { createLinkServices, createLinkSnapshots } from './tasks/link-services.ts'
import { createModelServices } from './tasks/model-services.ts'
import { createTaskSharing } from './tasks/share-services.ts'
import { createTaskGround, createTaskServices } from './tasks/task-services.ts'
import { createWorkspaceTools, type WorkspaceTools } from './tools/workspace-tools.ts'
import { createArchiveSearch } from '#backend/tasks/search/archive/archive-search.ts'
import { createImportServices } from './onboarding/import-services.ts'
import { createOnboardingContext } from '#backend/onboarding/repositories/onboarding-context.ts'
import { createOnboardingRepositories } from '#backend/onboarding/repositories/onboarding-repositories.ts'
import { createRemoteAccessServices } from './tunnel/remote-access-services.ts'
import { announceApprovalIndicators } from './watchers/approval-announcer.ts'
import { followReviewItemSends } from './watchers/review-item-sends.ts'
import { sweepReviewItemAttachments } from './watchers/review-item-sweep.ts'

/** No service collects usage events, so none are made. */
const telemetry = undefined as Telemetry | undefined

/** What the root gives to every service that it builds. */
export interface ServiceContext extends ServerRuntimeOptions {
  db: AppDatabase
  /** Settles soon after the start, or when the back end shuts down. Heavy work for which nobody waits begins then. */
  started: Promise<void>
  /** Aborted when the back end shuts down. For jobs that run beside requests. */
  background: AbortSignal
  /**
   * Adds a function that ends a service and needs time for it. It is called while the back end detaches from agents,
   * and the shutdown waits for it at the end. The releases don't wait for it, so it must not need the database.
   */
  onShutdown: (end: () => Promise<unknown>) => void
  /** Adds a function that releases something at the very end. The last one that was added runs first. */
  onRelease: (release: () => unknown) => void
}

/**
 * Every service of the back end, built once per data folder, each after those that it uses. Handlers ask for them by
 * these names.
 *
 * To add one, write `createNAME({ db, events, … })` in the folder that owns it, build it here, and name it in the record
 * at the end. What it started (timers, watchers, files) ends through `onRelease`. The services that hold agents and
 * terminals are asked for more at the end: `ShutdownServices` tells by which names and methods.
 */
export function createServices(context: ServiceContext) {
  const { dataDir, logger, secrets, db, onRelease, started } = context
  // The first release registered here, so it runs after the others of this function: the scope
  // logger stays installed while they close their services.
  onRelease(installScopeLogger(logger, 'info'))
  const events = new BackendEventEmitter({ logger: logger.child('events') })
  const settingsWriter = createSettingsWriter({ db, events })
  // The follower is started at once, and the function it returns is what the release calls later.
  // The same pattern recurs below wherever a call stands directly inside `onRelease`.
  onRelease(followMessageLanguage({ db, events, logger }))

  const httpClient = createHttpClient({ env: process.env })
  // Registered early on purpose of order: services built further down are released before the
  // client that carries their requests is disposed of. Wrapping the call in an arrow keeps
  // `httpClient` as the receiver of its dispose method.
  onRelease(() => httpClient[Symbol.asyncDispose]())
  const accounts = createAccountServices(context, { events, fetch: httpClient.fetch })
  const builtIn = listBuiltInAgents(process.env)
  // Needs `accounts` for the policy, yet comes before the git library, which takes `launching`
  // itself. That circle is why the trust check below is a callback and not a value.
  const launching = createAgentLaunching({
    dataDir,
    db,
    events,
    logger,
    cipher: createSettingsCipher(secrets),
    builtIn,
    fetch: httpClient.fetch,
    version: context.telemetry.appInfo.version,
    // Asked anew at each call, so a policy that changes while the back end runs is seen without
    // rebuilding the launcher.
    activeOrgPolicy: () => accounts.agentPolicy(),
    // `placeTrust` gets its value from `openGitLibrary` further down. Calling this before then
    // would throw a ReferenceError, so nothing may ask for trust while `createAgentLaunching` is
    // still running.
    mayRunCodeOf: (folder): Promise<boolean> => placeTrust.mayRunCodeOf(folder),
    staged: context.agentRuntime.packaged ? { ...context.agentRuntime, logger } : undefined,
  })
  // Added before the release of the installs, so at the end the installs are disposed of first and
  // the probes end after them.
  onRelease(() => launching.endProbes())
  // Runs to its return before `launching` is handed to any service below, so they receive it with
  // the migration call already made.
  launching.customAgents.migrate()
  // The person's shell takes its time; by the first look-up it has answered.
  void launching.programs.soon()
  onRelease(() => launching.installs.dispose())

  // `lib` and `placeTrust` are shared by many of the services that follow, while `gitCost` goes on
  // to the catalog alone.
  const { lib, gitCost, placeTrust } = openGitLibrary(context, {
    events,
    launching,
    // Gives one `host/name` entry per configured provider that has an account name. A provider on
    // `git.example` with the name `ada` gives `git.example/ada`; one without its own domain takes
    // the public domain of its integration, and one without a name adds nothing. It reads
    // `providers`, so it can be called only once that constant exists.
    listAccounts: (): string[] =>
      providers.service
        .getConfigured()
        .flatMap(({ integrationId, domain, accountName }) =>
          accountName ? `${domain ?? publicDomainOf(integrationId)}/${accountName}` : [],
        ),
  })
  const quota = createRequestQuota()
  const hostClocks = createHostClocks()
  const requestLogger = logger.child('provider-requests')
  const counter = createRequestCounter()
  // Providers get this metered client, whereas accounts, launching and the host services are given
  // the plain `fetch`, so their requests don't pass through these observers. `observe` and
  // `noteRequest` are handed over without their objects and therefore must not rely on `this`.
  const providerHttp = meterProviderHttp(
    httpClient,
    requestLogger,
    quota.observe,
    hostClocks.observe,
    counter.noteRequest,
  )
  // First link of a circle: `providers` goes into the provider data through `connected`, and the
  // data's reads must be reset when the provider list is invalidated.
  const providers = createProviderServices(context, {
    events,
    accounts,
    lib,
    http: providerHttp,
    // Looks up `providerData` when called. An invalidation during the construction of `providers`
    // would come too early, since the data is built two services later.
    invalidateProviderList: (request) => providerData.reads.resetReads(request),
  })
  // Spread into several later calls so that they get the same three instances.
  const connected = { events, accounts, providers }
  const providerVisibility = createVisibilityServices(context, {
    ...connected,
    // The visibility services come before the data because the data needs their `hiddenScopes`;
    // dropping what is visible goes the opposite way and is therefore deferred.
    dropAllVisible: (): number => providerData.reads.dropAllVisible(false),
  })
  const { hiddenScopes } = providerVisibility
  // The type is written out because the callbacks above refer to this constant before it is
  // declared. Inferring it would lead through `connected` and `hiddenScopes` back to services
  // whose arguments mention it.
  const providerData: ProviderData = createProviderData(context, {
    ...connected,
    lib,
    quota,
    counter,
    hiddenScopes,
    // Autolinks belong to `providerActions`, which in turn takes `providerData.forActions`, so
    // this direction has to wait for the call.
    invalidateAutolinks: (providerIds) => providerActions.autolinks.invalidateAutolinks(providerIds),
  })
  const linkSnapshots = createLinkSnapshots(context, { events, provider: providerData.reads })
  // Takes the narrower `forActions` view of the reads, together with `afterWrites`, the hook
  // through which the link snapshots hear of writes.
  const providerActions = createProviderActions(context, {
    ...connected,
    http: providerHttp,
    hostClocks,
    reads: providerData.forActions,
    links: linkSnapshots.afterWrites,
  })
  // `git` and `removed` are taken out by name because they are passed on separately below; the
  // rest stays together and is unpacked further down.
  const { git, removed, ...gitServices } = createGitServices(context, {
    lib,
    events,
    launching,
    lookupProviderGitCredential: providers.lookupProviderGitCredential,
    // Setup commands are stopped first, then snippet runs, then agents and terminals, one after
    // the other. The boolean comes from the last step alone, and if an earlier step rejects, the
    // later ones don't run and the caller gets the rejection. It reads four constants that are
    // assigned further down.
    async stopWhatRunsIn(worktreePath): Promise<boolean> {
      await repositories.repoCommands.stopSetupCommands(worktreePath)
      await snippets.stopRunsIn(worktreePath)
      // Calls the imported function, not this method: a method in an object literal doesn't put
      // its own name in scope, so there is no recursion.
      return stopWhatRunsIn(worktreePath, { agent, terminal })
    },
  })
  const { remoteAccess, signing, credentials, fileSearch, folderFiles } = gitServices
  // `writeAttribution` is fed from two sides, by file changes just below and by session updates in
  // `observeUpdate`, so both must receive this one instance.
  const { sessionHooks, writeAttribution } = createSessionAttribution(context, lib)
  const { fileWatch, onFileWrite } = followFileChanges(context, { events, writeAttribution })

  const host = createHostServices(context, { events, settingsWriter, telemetry, lib, fetch: httpClient.fetch })
  const egress: { results: GroupResultHooks } = { results: {} }

  const orbiterInstallation = createOrbiters(context)
  // The session manager takes `observing` as an argument, so observing can reach the manager only
  // through this getter, once the sessions are built.
  const observing: Observing = createObserving(context, { events, settingsWriter, launching, manager: () => agent })
  const { search, insights } = createTranscriptServices(context, { events, launching, observing })
  // Builds on the transcript `search` from the line above, and being registered later, it is
  // released before what was registered earlier.
  const archive = createArchiveSearch({ db, events, search })
  onRelease(() => archive.dispose())
  const { background } = context
  // One queue for both the inbox and the automations. It gets the background signal, which aborts
  // when the back end shuts down.
  const unattended = createUnattendedQueue({ background })
  const inboxService = createInboxService({
    database: db,
    events,
    logger: logger.child('inbox'),
    started,
    unattended,
  })
  onRelease(() => inboxService.dispose())
  const { inbox } = inboxService
  const journal = createActionJournal(dataDir)
  // Writes to the `inbox` and the `journal` made just above, so both have to exist first.
  const approvals = createApprovalQueue({ db, events, logger: logger.child('approvals'), inbox, journal, background })
  onRelease(() => approvals.dispose())
  // The tools may reach every service, themselves included, so they get a getter for the record
  // that is assembled at the end. Calling it before that record exists throws. The written type
  // also keeps inference from running in a circle, as the record contains `workspaceMcp` from
  // here.
  const tools: WorkspaceTools = createWorkspaceTools(context, { approvals, services: () => services })
  const { workspaceMcp, mcpRestartDrain } = tools
  // This one instance goes to the sessions, the task services and the content services, and
  // appears in the record as `attachmentFolders`.
  const folders = attachmentFolders(dataDir, db)
  const reviewItems = createReviewItems({ db, events })
  // Receives `onRelease` itself, so unlike its neighbours it has no release of its own at this
  // level.
  const commentLines = createCommentLines({ db, events, lib, logger: logger.child('review-items'), onRelease })
  onRelease(sweepReviewItemAttachments(events, db, reviewItems, logger.child('review-items')))
  // Built before the agent sessions because they take it as `agentTerminals`, and before the agent
  // accounts, which take it too.
  const terminal = createTerminalService({
    db,
    events,
    logger: logger.child('terminals'),
    orbiters: orbiterInstallation,
    profileId: context.orbiterRuntime.installId,
    places: createStoredPlaces(db),
    localProcesses: trackTerminalAgentProcesses(db, logger.child('terminals')),
    track: telemetry?.track,
  })
  onRelease(() => terminal.disposeTerminals())
  const submissions = createTerminalSubmissionRecovery({
    database: db,
    events,
    log: logger.child('submissions'),
    dataDir,
  })
  // Created once, outside `observeUpdate`, so whatever it keeps lasts across updates and sessions
  // instead of starting over with each update.
  const followReviewSends = followReviewItemSends(reviewItems)
  const agentAccounts = createAgentAccountServices(context, {
    events,
    launching,
    terminal,
    insights,
    // The accounts are built first because the sessions spread `agentAccounts.forSessions` into
    // their options; the manager is therefore fetched late.
    sessions: (): AgentSessionManager => agent,
  })
  const linkServices = createLinkServices(context, {
    ...connected,
    ...linkSnapshots,
    git,
    inbox,
    hostClocks,
    resolveRepository: (request) => providerActions.resolveRepository(request),
  })
  const { links, holds } = linkServices
  // Spread into the sessions, the content services and the task sharing, which thereby work on the
  // same instance.
  const taskGround = createTaskGround(context, { events, git })
  // Used twice: the sessions get it for their own checkouts, and `finishCutOffChanges` uses it for
  // those left half done.
  const finishCheckout = createCheckoutFinisher(context, lib)
  // Many callbacks come in here because sessions are created before the catalog and the task
  // services. Nothing in them may fire during this call if it reads `repositories` or
  // `taskServices`.
  const { agent, terminalAgents }: Sessions = createSessions(context, {
    placeTrust,
    finishCheckout,
    // Resolves to the file's content at HEAD, or to something falsy. The tree entry is looked up
    // first, and a missing one ends the expression there; any failure of either git call becomes
    // `undefined`, so callers can't tell an absent file from an unreadable one and never have to
    // handle a rejection.
    async readCommitted(folder, path) {
      const { revision } = lib.provider
      const read = async () =>
        // To show a file that the commit lacks is an error in git's eyes.
        (await revision.getTreeEntryForRevision(folder, path, 'HEAD')) &&
        revision.showContentCore(folder, path, 'HEAD', { stored: true })
      // `read` is async, so even an exception thrown before its first await arrives as a rejection
      // and is caught here.
      return read().catch(() => undefined)
    },
    // Reads the catalog's interest at the moment of the question, so a change in what is watched
    // counts from the next call.
    isWatched: (path): boolean => repositories.interest.watchesWorkingTree(path),
    observing,
    ...taskGround,
    // Launch sessions are reconciled one task at a time, in the order given. An exception for one
    // id would end the loop before the ids after it.
    onTasksArchived: (taskIds): void => taskIds.forEach((id) => taskServices.launcher.reconcileLaunchSessions(id)),
    ...agentAccounts.forSessions,
    folders,
    submissions,
    reviewItems,
    // Every listener gets the update in this fixed order and in the same turn. An exception from
    // one would keep it from those after it, so they are expected to deal with their own failures.
    observeUpdate(sessionId, update, at) {
      writeAttribution.noteUpdate(sessionId, update, at)
      followReviewSends(sessionId, update)
      agentAccounts.noteUpdate(sessionId, update)
    },
    onFileWrite,
    // `void` drops the result, so the session doesn't wait for the link to be made and gets no
    // outcome from it.
    onPublishedPr: (session, notice) => void links.onPublishedPr(session, notice),
    catchUpWorktree: createSessionCatchUp(git, (): SessionRecord[] => agent.listSessions()),
    sessionHooks,
    events,
    launching,
    orbiters: orbiterInstallation,
    agentTerminals: terminal,
    telemetry,
    search,
    insights,
    inboxService,
    approvals,
    workspaceMcp,
  })
  const snippets = createSnippetRuns({
    events,
    // Gives `undefined` for an unknown id, a case that the snippet runs have to expect.
    findSession: (id): SessionRecord | undefined => agent.findSessionRecord(id),
    // Composed anew at each call. The tool environment is spread last, so where both define
    // `PATH`, the tools' value wins over that of the back end's own process.
    getEnvironment: async () => ({ ...process.env, ...(await readToolEnvironment(launching)) }),
    aborted: context.background,
  })
  onRelease(snippets.dispose)
  // The indicator is part of how a session is shown, so a changed approval is made known by
  // sending the session's current record again.
  const announceSession = (id: string) => {
    const record = agent.findSessionRecord(id)
    // An approval can name a session that has no record; nothing is sent for it then.
    if (record) events.emit('state-changed', record)
  }
  onRelease(announceApprovalIndicators(events, approvals, announceSession, logger.child('approvals')))
  const modelEndpoints = createModelServices(context, { events, accounts })
  const branchSyncs = createBranchSyncServices(context, {
    modelEndpoints,
    lib,
    git,
    events,
    signing,
    credentials,
    track: telemetry?.track,
  })
  // Takes the sync services wrapped in a batch engine, which is why `branchSyncs` is built just
  // before.
  const inventories = createInventoryServices(context, {
    lib,
    git,
    removed,
    events,
    remoteAccess,
    agent,
    terminal,
    pullRequests: links.pullRequestFacts,
    sync: createBatchSyncEngine(branchSyncs),
  })
  const { refresher, pushWatcher } = createLinkRefreshers(context, {
    ...connected,
    ...linkServices,
    providerData,
    git,
    agent,
    insights,
    // Stage reports go to services that are built later, as those need `links` and the catalog
    // first. A refresher that reported during its own construction would fail here.
    reportStages: (reports): void => taskServices.taskStages.reportStages(reports),
  })
  // From here on the callbacks that read `repositories` can be called: stopping what runs in a
  // worktree, and asking whether a path is watched.
  const repositories = createCatalogServices(context, {
    lib,
    placeTrust,
    git,
    removed,
    gitCost,
    events,
    insights,
    telemetry,
    agent,
    terminal,
    launching,
    breadcrumbDir: sessionHooks.acpWorktreeHooks.breadcrumbDir,
    pushWatcher,
    lastProviderServedAt: providerData.lastServedAt,
  })
  // Comes after the sessions so that the getter handed to the agent accounts already finds `agent`
  // if usage asks for it at once.
  const usage = agentAccounts.startUsage()
  const compositions = createComposeServices(context, { lib, events, signing, endpoints: modelEndpoints })
  const taskServices = createTaskServices(context, {
    placeTrust,
    events,
    git,
    agent,
    terminal,
    launching,
    insights,
    telemetry,
    folders,
    modelEndpoints,
    catalog: repositories.catalog,
    // The arrow looks the method up at the call and keeps `repoCommands` as its receiver, which
    // passing the bare function would lose.
    runCreatedWorktreeCommands: (...args) => repositories.repoCommands.runCreatedWorktreeCommands(...args),
    branches: inventories.branchInventory,
    pullRequests: links.pullRequestFacts,
    provider: providerData.reads,
    listProviders: () => providerData.reads.listProviders(),
    linkSnapshots: links.snapshots,
    unbindExternalSessions: (taskId) => observing.external.unbindTask(taskId),
    holds,
  })
  // In these spreads a later group replaces an earlier one's entry of the same name, so the order
  // decides if two of them ever share a key.
  const taskContent = createContentServices(context, {
    ...linkSnapshots,
    ...taskGround,
    ...taskServices,
    events,
    telemetry,
    folders,
  })
  const taskSharing = createTaskSharing(context, {
    ...taskGround,
    ...taskServices,
    accounts,
    agent,
  })
  const importServices = createImportServices(context, {
    ...taskServices,
    events,
    agent,
    observing,
    telemetry,
    getAdapterMap: launching.getAdapterMap,
  })
  // An agent that outlived the last back end must find its files whole before it hears of anything.
  const checkoutsWhole = finishCutOffChanges(context, finishCheckout)
  // Recovery starts only here because the session callbacks read `repositories` and
  // `taskServices`, which exist by now. Sessions are handed the checkout promise to wait on;
  // terminals recover without it. `recovered` settles when all three are done, and rejects as soon
  // as one of them does.
  const recovered = Promise.all([agent.recoverOrbiterSessions(checkoutsWhole), terminal.recover(), checkoutsWhole])
  // Not awaited: it gets `recovered` and runs on beside the start, so this function returns while
  // cut-off work is still being resumed.
  void resumeCutOffWork(context, {
    git,
    agent,
    approvals,
    launching,
    recovered,
    removed,
    taskSharing,
    ...taskServices,
    ...repositories,
    ...importServices,
  })
  // Gets the same promise as observing and the automations do, so these jobs can hold back until
  // recovery is over.
  maintainOrbiterRuntimes(orbiterInstallation, context, recovered)
  observing.start(recovered)
  const pairedDevices = createRemoteAccessServices(context, {
    events,
    accounts,
    agent,
    approvals,
    recovered,
    fetch: httpClient.fetch,
    listTerminals: () => terminal.listTerminals(),
    // Asked per call, because whether somebody is at the desktop changes while paired devices stay
    // connected.
    isDesktopAttended: () => repositories.attendance.isDesktopAttended(),
  })
  const automations = createAutomationServices(context, {
    accounts,
    agent,
    launching,
    settingsWriter,
    taskServices,
    recovered,
    linkSnapshots: links.snapshots,
    listCatalogRemotes: () => repositories.catalogRemotes.list(),
    resolveRepositoryIdentity: links.resolveRepositoryIdentity,
    searchItems: providerActions.searchItems,
    unattended,
  })

  // Spread groups put their members at the top level, so a name used by two groups would silently
  // resolve to the later one; check for that before adding a service. The getter given to the
  // workspace tools works from the moment this is assigned.
  const services = {
    dataDir,
    logger,
    telemetry,
    egress,
    accounts,
    providers,
    providerVisibility,
    providerData,
    providerActions,
    workspaceMcp,
    mcpRestartDrain,
    artifactPreview: createArtifactPreview((sessionId) => agent.readWholeTranscript(sessionId)),
    /** The channel over which pages attach views and type, whichever way they are connected. */
    terminalChannel: endingUsageSubscriptions(terminal.channel as TerminalChannelService, usage),
    db,
    events,
    settingsWriter,
    launching,
    agentAccounts,
    usage,
    lib,
    placeTrust,
    git,
    remoteAccess,
    ...repositories,
    branchSyncs,
    compositions,
    taskSyncFacts: createTaskSyncFacts({ lib, db }),
    ...inventories,
    ...host,
    ...pairedDevices,
    fileSearch,
    folderFiles,
    sessionHooks,
    writeAttribution,
    fileWatch,
    search,
    archive,
    insights,
    observing,
    inbox,
    approvals,
    agent,
    terminalAgents,
    submissions,
    snippets,
    terminal,
    attachmentFolders: folders,
    mcpServers: createMcpServers(context, {
      events,
      launching,
      mayRunCodeOf: (folder): Promise<boolean> => placeTrust.mayRunCodeOf(folder),
      onMcpChanged: agent.reapplyChangedMcp,
    }),
    copilotDeviceAuth: createCopilotSignIn(context, { events, launching, fetch: httpClient.fetch }),
    ...taskServices,
    ...taskContent,
    ...automations,
    ...importServices,
    onboardingRepositories: createOnboardingRepositories(createOnboardingContext({ db, git, logger }), {
      settingsWriter,
      importDiscoveredRepos: repositories.catalog.importDiscoveredRepos,
    }),
    taskSharing,
    ...linkServices,
    refresher,
    listTaskResources: taskGround.listTaskResources,
    modelEndpoints,
    reviewItems,
    commentLines,
    orbiterInstallation,
    orbiterRecovery: { stop: () => agent.beginShutdown(), settled: () => recovered },
  }
  // Returned while `recovered` may still be pending. Whoever needs recovered sessions waits
  // through `orbiterRecovery.settled`, which hands out that same promise.
  return services
}

/**
 * Derived from the record, so a service added there reaches the handlers' types without a second
 * declaration to keep in step.
 */
export type BackendServices = ReturnType<typeof createServices>
