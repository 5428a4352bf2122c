import type { AdapterFactory, AdapterHost } from '#backend/agents/adapters/adapter-host.ts'
import type { Environment, GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import { createAgentRegistry } from '#backend/agents/adapters/registry.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { ownLoginsOnly, type AgentAccounts } from './accounts.ts'
import { readAgentSettings } from './agent-settings.ts'
import { withChosenStrategy } from './chosen-strategy.ts'
import { createAgentAuthEnvStore, type AgentAuthEnvStore } from './auth-environment.ts'
import { createAuthPreflight, type AuthPreflight } from './auth-preflight.ts'
import { createBridgeBundles, type StagedRuntime } from './bridge-bundles.ts'
import { nothingCached, type AgentCapabilities } from './capabilities.ts'
import { createCustomAgentServerStore, type CustomAgentServerStore } from './custom-agent-store.ts'
import { createCapturedEnvironment } from './discovery/captured-environment.ts'
import { createLoginShell, type LoginShell } from './discovery/login-shell.ts'
import { createAgentPrograms, joinPath, pathEntries, type AgentPrograms } from './discovery/program-lookup.ts'
import { createProgramVersions, type ProgramVersions } from './discovery/program-versions.ts'
import { createAdapterInstallService, type AdapterInstallService } from './install-service.ts'
import { createLaunchCommands, type LaunchCommands } from './launch-command.ts'
import { noLaunchMcp, type LaunchMcp } from './launch-mcp.ts'
import { noOrganisation, type OrganisationCaps } from './organisation-caps.ts'
import { createPrepareAgent, type PrepareAgent } from './prepare-agent.ts'
import { noQuotaHolds, type QuotaHolds } from './quota-holds.ts'
import { scriptHostExecutable } from './script-host.ts'
import type { SettingsCipher } from './settings-cipher.ts'
import { createRememberedSignIns, type AgentSignIns } from './sign-ins.ts'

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
  signIns: AgentSignIns
  accounts: AgentAccounts
  capabilities: AgentCapabilities
  organisation: OrganisationCaps
  quotaHolds: QuotaHolds
  launchMcp: LaunchMcp
  prepareAgent: PrepareAgent
}

export interface AgentLaunchingOptions {
  db: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  cipher: SettingsCipher
  builtIn?: readonly AdapterFactory[]
  staged?: StagedRuntime
  /** The back end's own environment; that of the user's login shell is folded into it. */
  env?: NodeJS.ProcessEnv
}

export function createAgentLaunching({
  db,
  events,
  logger,
  cipher,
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
    onPath: (entries) => void (env.PATH = joinPath([...entries, ...pathEntries(env)])),
  })
  const programs = createAgentPrograms({
    loginShell,
    chosenPath: (adapterId) => readAgentSettings(db, adapterId).binaryPath,
    env,
  })
  const versions = createProgramVersions()
  const bridges = createBridgeBundles({ staged })
  const accounts = ownLoginsOnly
  const host: AdapterHost = {
    resolveProgram: (adapter) => programs.resolve(adapter),
    async programVersion(adapter) {
      const { path } = programs.stamp(adapter)
      return path === null ? null : versions.probeProgramVersion(path)
    },
    accountEnv: (adapterId, accountId) => ({
      ...(env as Environment),
      ...authEnv.get(adapterId, accountId),
      ...accounts.spawnEnv(adapterId, accountId),
    }),
    bridgeStart: (id) => ({ command: scriptHostExecutable(), args: [bridges.resolveBridgeBundlePath(id)] }),
  }
  const { getAdapterMap } = createAgentRegistry({
    builtIn: builtIn.map((create) => withChosenStrategy(db, create(host))),
    listCustomAgents: () => customAgents.list(),
    isInstalled: (command) => programs.find(command) !== null,
  })
  const launchCommands = createLaunchCommands({ programs, bridges, authEnv, env })
  return {
    getAdapterMap,
    customAgents,
    authEnv,
    loginShell,
    programs,
    versions,
    launchCommands,
    preflight: createAuthPreflight({ programs, launchCommands }),
    installs: createAdapterInstallService({
      getAdapterMap,
      programs,
      versions,
      db,
      events,
      logger: logger.child('agents'),
    }),
    signIns: createRememberedSignIns(),
    accounts,
    capabilities: nothingCached,
    organisation: noOrganisation,
    quotaHolds: noQuotaHolds,
    launchMcp: noLaunchMcp,
    prepareAgent: createPrepareAgent({ getAdapterMap, accounts, organisation: noOrganisation }),
  }
}
