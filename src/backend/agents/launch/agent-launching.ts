/*
 * Builds the parts that lead from stored settings to a started agent program and hands them out as
 * one object. Adapters are created with a host that finds programs, reads versions and places
 * bridges; the registry's map of them then feeds sign-in, installs, capabilities and the launch
 * gate. Several parts need one another, so earlier ones get functions that look up later ones when
 * called. None of those functions may run before the constant it reads is set. The parts also
 * share one `env` object, whose PATH changes when the login shell reports its entries.
 */
import type { AdapterFactory, AdapterHost } from '#backend/agents/adapters/adapter-host.ts'
import type { AgentAdapter, GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import { createAgentRegistry } from '#backend/agents/adapters/registry.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { createAccountPlaces, type AccountPlaces } from './accounts/account-places.ts'
import { readAgentSettings } from './agent-settings.ts'
import { withChosenStrategy } from './chosen-strategy.ts'
import { createAgentAuthEnvStore, type AgentAuthEnvStore } from './auth-environment.ts'
import { createAuthPreflight, type AuthPreflight } from './auth-preflight.ts'
import { createBridgeBundles, type StagedRuntime } from './bridge-bundles.ts'
import type { ActiveOrgPolicy } from './caps/org-policy.ts'
import { createOrganisationCaps, type OrganisationCaps } from './caps/organisation-caps.ts'
import { createAdapterCapabilityCache, type AdapterCapabilityCache } from './catalogue/capability-cache.ts'
import { createProbeRunner, type ProbeRunner } from './catalogue/probe-runner.ts'
import { suspendProbesDuringInstalls } from './catalogue/probe-suspension.ts'
import { createCustomAgentServerStore, type CustomAgentServerStore } from './custom-agent-store.ts'
import { createAgentVersions, type AgentVersions } from './discovery/agent-versions.ts'
import { createCapturedEnvironment } from './discovery/captured-environment.ts'
import { createLoginShell, type LoginShell } from './discovery/login-shell.ts'
import { createAgentPrograms, joinPath, pathEntries, type AgentPrograms } from './discovery/program-lookup.ts'
import { createProgramVersions, type ProgramVersions } from './discovery/program-versions.ts'
import { createAdapterInstallService, type AdapterInstallService } from './install-service.ts'
import { createLaunchCommands, type LaunchCommands } from './launch-command.ts'
import { createLaunchMcp, type LaunchMcp } from './launch-mcp.ts'
import { createMcpLogins, type McpLogins } from './mcp/logins.ts'
import { createPrepareAgent, type PrepareAgent } from './prepare-agent.ts'
import { scriptHostExecutable } from './script-host.ts'
import { createLaunchGate, type LaunchGate } from './readiness/launch-gate.ts'
import type { SettingsCipher } from './settings-cipher.ts'
import { createAdapterAuthService, type AdapterAuthService } from './sign-in/auth-service.ts'
import { createPlanUsage, type PlanUsage } from './usage/plan-usage.ts'

/**
 * The setting that lets agents run without what the person's login shell exports, for as long as that shell is slow or
 * fails.
 */
const shellWaiverKey = 'agents.withoutShellEnvironment'

/** Everything between the settings and a started agent program. */
export interface AgentLaunching {
  getAdapterMap: GetAdapterMap
  customAgents: CustomAgentServerStore
  authEnv: AgentAuthEnvStore
  loginShell: LoginShell
  programs: AgentPrograms
  versions: ProgramVersions
  launchCommands: LaunchCommands
  preflight: AuthPreflight
  installs: AdapterInstallService
  signIns: AdapterAuthService
  accounts: AccountPlaces
  programVersion: AdapterHost['programVersion']
  agentVersions: AgentVersions
  probes: ProbeRunner
  capabilities: AdapterCapabilityCache
  /** Ends the probes that run, and starts no more. */
  endProbes(): Promise<void>
  organisation: OrganisationCaps
  quotaHolds: PlanUsage
  launchMcp: LaunchMcp
  mcpLogins: McpLogins
  prepareAgent: PrepareAgent
  gate: LaunchGate
}

export interface AgentLaunchingOptions {
  /** The folder that holds the homes of named accounts. */
  dataDir: string
  db: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  cipher: SettingsCipher
  /** Orvane's version, as agents are told it. */
  version: string
  activeOrgPolicy: () => ActiveOrgPolicy | null
  mayRunCodeOf: (folder: string) => Promise<boolean>
  fetch: AdapterHost['fetch']
  /**
   * Each factory is called once, with the shared host, while the launching object is built.
   */
  builtIn?: readonly AdapterFactory[]
  /**
   * When left out, bridges are resolved from their modules instead of from a staged folder.
   */
  staged?: StagedRuntime
  /** The back end's own environment. The variables of the user's login shell are added to it. */
  env?: NodeJS.ProcessEnv
}

/**
 * By default `env` is `process.env` itself and not a copy, so the change to PATH below reaches the
 * whole back end process and the children that inherit its environment.
 */
export function createAgentLaunching({
  dataDir,
  db,
  events,
  logger,
  cipher,
  version,
  activeOrgPolicy: activePolicy,
  mayRunCodeOf,
  fetch,
  builtIn = [],
  staged,
  env = process.env,
}: AgentLaunchingOptions): AgentLaunching {
  const customAgents = createCustomAgentServerStore({ db, cipher, logger: logger.child('custom-agents') })
  const authEnv = createAgentAuthEnvStore({ db, cipher, logger })
  const loginShell = createLoginShell({
    logger: logger.child('login-shell'),
    environment: createCapturedEnvironment(env),
    env,
    // Changes `env` in place, because the parts below hold the same object. The shell's entries go
    // first and so win: /opt/bin from the shell and a PATH of /usr/bin give /opt/bin, then
    // /usr/bin.
    onPath: (entries) => void (env.PATH = joinPath([...entries, ...pathEntries(env)])),
    waiver: {
      // The mere presence of the setting gives the waiver, whatever its value, which is why
      // withdrawing it deletes the row. A closed database is not read and counts as no waiver.
      isGiven: () => !db.isClosed() && db.getSetting(shellWaiverKey) !== undefined,
      store: (isGiven) => (isGiven ? db.setSetting(shellWaiverKey, '1') : db.deleteSetting(shellWaiverKey)),
    },
    // `launching` and `capabilities` are constants declared further down, so the shell must not
    // settle while this function is still building them: reading them then would throw a
    // ReferenceError.
    onSettled() {
      // A slow shell may answer when the back end has ended.
      if (db.isClosed()) return
      launching.gate.noteChange()
      // Probing counts as suspended while the shell's environment is pending. The end of that wait
      // is no install, so it needs a resume of its own.
      capabilities.resumeProbing()
      void launching.installs.announceAdapters()
    },
  })
  const programs = createAgentPrograms({
    loginShell,
    // Read from the database at each call, so a newly chosen program needs no rebuild of this
    // object. A blank or absent setting gives null.
    chosenPath: (adapterId) => readAgentSettings(db, adapterId).binaryPath,
    env,
  })
  const versions = createProgramVersions()
  const bridges = createBridgeBundles({ staged })
  const accounts: AccountPlaces = createAccountPlaces({
    dataDir,
    db,
    // The map can't exist yet: it is built from adapters that need `host`, which in turn needs
    // `accounts`. The arrow function puts the lookup off until it is called.
    getAdapterMap: () => getAdapterMap(),
    authEnv,
    env,
    logger: logger.child('agent-accounts'),
  })
  const host: AdapterHost = {
    fetch,
    resolveProgram: (adapter) => programs.resolve(adapter),
    // A program that isn't found has a null path and therefore a null version, and no version
    // probe is made for it.
    async programVersion(adapter) {
      const { path } = programs.stamp(adapter)
      return path === null ? null : versions.probeProgramVersion(path)
    },
    accountEnv: accounts.envOf,
    // A bridge is a script, so the command is the script host and the bridge's path is its
    // argument. An unknown bridge id throws here, when the start is asked for.
    bridgeStart: (id) => ({ command: scriptHostExecutable(), args: [bridges.resolveBridgeBundlePath(id)] }),
  }
  const { getAdapterMap } = createAgentRegistry({
    builtIn: builtIn.map((create) => withChosenStrategy(db, create(host))),
    listCustomAgents: () => customAgents.list(),
    isInstalled: (command) => programs.find(command) !== null,
  })
  // Secrets are stored by scope, so the account id is turned into its scope before they are read.
  // Passing `authEnv` directly would look under the wrong prefix wherever the two differ.
  const launchCommands = createLaunchCommands({
    programs,
    bridges,
    authEnv: { get: (id, accountId) => authEnv.get(id, accounts.scopes.scope(id, accountId)) },
    env,
  })
  const preflight = createAuthPreflight({ programs, launchCommands })
  const signIns = createAdapterAuthService({
    getAdapterMap,
    accounts,
    authEnv,
    programs,
    launchCommands,
    preflight,
    events,
    logger: logger.child('sign-in'),
  })
  const programVersion = (adapter: AgentAdapter) => host.programVersion(adapter)
  // The runner gets a function because `launching` is assembled at the end and itself holds the
  // runner.
  const probes = createProbeRunner({ launching: () => launching, database: db, logger, version })
  // These two refer to each other: `suspension` resumes `capabilities`, which asks `suspension`
  // whether to wait. The arrow functions on both sides make the order of declaration harmless.
  const suspension = suspendProbesDuringInstalls(events, () => capabilities.resumeProbing())
  const capabilities: AdapterCapabilityCache = createAdapterCapabilityCache({
    db,
    events,
    logger: logger.child('capabilities'),
    getAdapterMap,
    programs,
    accounts,
    accountEnv: (adapterId, accountId) => host.accountEnv(adapterId, accountId),
    // Both conditions must hold: an account that is owned but fenced is not usable, and neither is
    // an id that `accounts.owned` doesn't know.
    isAccountUsable: (adapterId, accountId) =>
      accounts.owned(adapterId, accountId) !== undefined && !accounts.scopes.isFenced(accountId),
    signIns,
    preflight,
    probes,
    activePolicy,
    // A probe would talk to another provider than the agent, where the shell names one.
    isProbingSuspended: () => suspension.isSuspended() || loginShell.environment().is === 'pending',
    mayRunCodeOf,
    // A monotonic clock, which changes of the system time don't move. Its values measure spans
    // within this process and can't be compared with `Date.now()`.
    now: () => performance.now(),
  })
  // Caps are worked out from the catalogue of the default account, which null stands for, since
  // the lookup is given no account.
  const organisation = createOrganisationCaps({ activePolicy, catalogOf: (id) => capabilities.cached(id, null) })
  const installs = createAdapterInstallService({
    env,
    fetch,
    getAdapterMap,
    programs,
    loginShell,
    versions,
    db,
    events,
    logger: logger.child('agents'),
  })
  // `isInstalling` is handed over without its object, so its implementation must not depend on
  // `this`.
  const gate = createLaunchGate({
    loginShell,
    programs,
    authEnv,
    customAgents,
    cipher,
    scopes: accounts.scopes,
    signIns,
    isInstalling: installs.isInstalling,
    findAdapter: (id) => getAdapterMap().get(id),
  })
  // Assembled last, as it needs all the parts above. From here on, the functions given to the
  // login shell and the probe runner can read it.
  const launching: AgentLaunching = {
    getAdapterMap,
    customAgents,
    authEnv,
    loginShell,
    programs,
    versions,
    launchCommands,
    preflight,
    installs,
    gate,
    signIns,
    accounts,
    programVersion,
    agentVersions: createAgentVersions({ getAdapterMap, programVersion, logger }),
    probes,
    capabilities,
    endProbes() {
      // The suspension holds a callback that resumes probing, so it is disposed before the probes
      // are. The promise returned is that of the probes alone.
      suspension.dispose()
      return probes.dispose()
    },
    organisation,
    quotaHolds: createPlanUsage({ db, events, logger: logger.child('usage'), getAdapterMap, accounts, signIns }),
    launchMcp: createLaunchMcp(db),
    mcpLogins: createMcpLogins({ events, logger }),
    prepareAgent: createPrepareAgent({ getAdapterMap, accounts, organisation }),
  }
  return launching
}
