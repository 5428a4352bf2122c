/*
 * Assembles the adapter object through which the host starts Auggie, lists its models, signs in
 * and finds stored conversations. Much of it comes from neighbouring modules, and the code here
 * binds that to the host. The account's environment decides the data folder, the reported version
 * decides how the model list is parsed, and the resolved program decides whether a launch gets the
 * loader. Listing also tells the history caches which data folders are in use, until
 * `disposeHistory` lets them go.
 */
import { hash } from 'node:crypto'
import { join } from 'node:path'
import { permissionRank } from '#common/records/permission-level.ts'
import { runAgentProgram } from '#backend/agents/launch/discovery/agent-program.ts'
import { createParsedFileCache } from '#backend/foundation/files/file-caches.ts'
import type { AdapterHost } from '../adapter-host.ts'
import type { AgentAdapter, Environment } from '../agent-adapter.ts'
import type { ConversationStore } from '../members/history.ts'
import { mostRecent } from '../shared/stored-files.ts'
import { parseSession } from './account/session.ts'
import { signInMembers } from './account/sign-in.ts'
import { fetchAuggieUsage } from './account/usage.ts'
import { holdDataFolders } from './history/caches.ts'
import { listCopies, type HistoryFilter } from './history/listing.ts'
import { locateCopy, probeCopy } from './history/locate.ts'
import { parseNativeHookPayload } from './hook-events.ts'
import { prepareLaunch } from './launch.ts'
import { supportedBuilds } from './loader/builds.ts'
import { identifyBuild, resolveProcessIdentity } from './loader/identify-build.ts'
import { withLoader, withTerminalLoader } from './loader/launch-environment.ts'
import { parseStderrNotice } from './loader/notices.ts'
import { chatServersOf, createAuggieMcp } from './mcp-servers.ts'
import { enrichCapabilities, parseModelCatalog } from './models.ts'
import { auggieId as id, classifyVersion, dataFolderOf, homeArgs, homeLayout, modelListArgs } from './program.ts'
import { terminalMembers } from './terminal.ts'
import { installMembers } from './updates.ts'

const catalogTimeoutMs = 30_000
const readSessionFile = createParsedFileCache(parseSession)

/**
 * The session in the environment wins over the one in `session.json`, and null means that neither
 * gives one. The digest is the identity for both the model catalog and the usage, so a different
 * session counts as another login for both, without the session itself being handed out.
 */
function loginDigestOf(env: Environment): string | null {
  const session = parseSession(env.AUGMENT_SESSION_AUTH) ?? readSessionFile(join(dataFolderOf(env), 'session.json'))
  return session ? hash('sha256', JSON.stringify(session)) : null
}

export function createAuggieAdapter(host: AdapterHost): AgentAdapter {
  // These closures name `adapter` before its declaration below has run, so `readVersion` and
  // `takesLoader` must not be called until the object is complete.
  const readVersion = () => host.programVersion(adapter)
  const dataFolder = (accountId: string | null) => dataFolderOf(host.accountEnv(id, accountId))
  const takesLoader = () => identifyBuild(host.resolveProgram(adapter)?.path ?? '', supportedBuilds) !== null
  const held = holdDataFolders()

  // The folders are marked as held before listing begins. `cachesOf` keeps four unheld folders at
  // most, so asking it for six unheld ones in turn would drop the first two. `update` replaces the
  // former set: a folder that is absent from `stores` loses its caches unless another holder has
  // it.
  async function listIn(stores: readonly ConversationStore[], filter: HistoryFilter) {
    held.update(stores.map(({ env }) => dataFolderOf(env)))
    // The result follows the order of `stores`, and one store that fails makes the whole listing
    // fail.
    const listed = stores.map(async ({ env, accountId, conversationScope }) =>
      (await listCopies(dataFolderOf(env), filter)).map((copy) => ({ ...copy, accountId, conversationScope })),
    )
    return (await Promise.all(listed)).flat()
  }

  const adapter: AgentAdapter = {
    id,
    name: 'Auggie',
    command: 'auggie',
    args: ['--acp'],
    homeArgs,
    prepareLaunch,
    prepareAcpEnv: (env, logger, launch) =>
      takesLoader() ? withLoader(env, logger, launch, supportedBuilds) : undefined,
    additionalMcpServers: chatServersOf,
    parseStderrNotice,
    // Unless the person's own rules say otherwise, it asks for nothing.
    modeLevels: {
      launchAs: { plan: { modeId: 'ask' }, full: { modeId: 'default' } },
      modes: {
        ask: { rank: permissionRank('plan'), level: 'plan' },
        default: { rank: permissionRank('full'), level: 'full' },
      },
      liveModeObservable: { acp: true },
      refuseUnappliedRestriction: true,
    },
    mcp: createAuggieMcp(async () => classifyVersion(await readVersion())),
    hooks: {
      parseNativeHookPayload,
      resolveProcessIdentity: (launch) => resolveProcessIdentity(launch, supportedBuilds),
      reportsWaiting: false,
    },

    requiresOwnCatalog: true,
    async probeLaunchCatalog({ binaryPath, env }) {
      const versionClass = classifyVersion(await readVersion())
      // An unknown version ends the probe before the program is run, since the parser is told the
      // version class along with the output.
      if (versionClass === 'unknown') return null
      const run = await runAgentProgram(binaryPath, [...modelListArgs, ...homeArgs(env)], {
        env,
        timeoutMs: catalogTimeoutMs,
      })
      return run.exitCode === 0 ? parseModelCatalog(run.stdout, versionClass) : null
    },
    launchCatalogTtlMs: 6 * 3_600_000,
    launchCatalogIdentity: loginDigestOf,
    enrichCapabilities,

    ...signInMembers(readVersion, host.fetch),
    fetchUsage: async (env, { now, logger }) => (await fetchAuggieUsage(host.fetch, env, { now, logger })).result,
    readUsageIdentity: loginDigestOf,
    ...installMembers,

    supportsMultiAccount: true,
    homeLayout,
    conversationStore: ({ env }) => dataFolderOf(env),
    resumeSourceCopies: 'explicit',
    externalTranscripts: {
      locate: (conversationId, cwd, accountId, source) =>
        locateCopy(dataFolder(accountId), conversationId, { cwd, source }),
      probeAbsence: (conversationId, _folder, accountId) => probeCopy(dataFolder(accountId), conversationId),
    },
    listExternalSessions: (cwd, stores) => listIn(stores, { cwd }),
    // The limits are applied again to the merged list, because stores that each keep within them
    // can exceed them together.
    listExternalSessionsShallow: async (stores, limits) => mostRecent(await listIn(stores, limits), limits),
    // If several stores have a copy, the earliest in `stores` wins; without a match the result is
    // undefined.
    findExternalSession: async (conversationId, stores, cwd) => (await listIn(stores, { id: conversationId, cwd }))[0],
    disposeHistory: held.dispose,

    ...terminalMembers,
    prepareTerminalEnv: (env, logger, launch) =>
      takesLoader() ? withTerminalLoader(env, logger, launch, supportedBuilds) : undefined,
  }
  return adapter
}
