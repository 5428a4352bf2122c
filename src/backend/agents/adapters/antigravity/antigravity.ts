import { recordOf } from '#common/json/read.ts'
import { permissionRank } from '#common/records/permission-level.ts'
import type { AdapterHost } from '../adapter-host.ts'
import type { AgentAdapter } from '../agent-adapter.ts'
import { mapInvocationHookEvent } from '../hooks/convert-hook-event.ts'
import { readAntigravityStatusLine } from '../hooks/status-line.ts'
import { createJsonMcpSupport, describeServer, encodeServer } from '../mcp/json-mcp-support.ts'
import type { ConversationStore } from '../members/history.ts'
import { findFile, isSafeId, latestOfEach, mostRecent } from '../shared/stored-files.ts'
import { listConversationIds, listConversations, probeConversation, probeLastStep } from './conversations.ts'
import { forgetCredential, isAuthenticated, readCredential } from './credential.ts'
import { antigravityId as id, command, dataFolderOf, flags, mcpFileOf, readKeyFocus } from './program.ts'
import { pluginFolder, transcriptPathIn } from './program.ts'
import { pluginManifest, stageRuleFiles } from './rule-files.ts'
import { antigravityConversations } from './translate-step.ts'
import { usageMembers } from './usage.ts'

const mcp = createJsonMcpSupport({
  mode: 0o600,
  user: mcpFileOf,
  describe: (definition) =>
    describeServer(recordOf(definition) && { url: recordOf(definition)!.serverUrl, ...recordOf(definition) }),
  encode: (server) =>
    server.transport === 'stdio' ? encodeServer(server) : { serverUrl: server.url, headers: server.headers },
})

const conversationsOf = (stores: readonly ConversationStore[], folder?: string) =>
  latestOfEach(
    stores.flatMap(({ env, accountId }) =>
      listConversations(dataFolderOf(env), folder).map((one) => ({ ...one, accountId })),
    ),
  )

/** Antigravity has no chat, and no installer whose address is known. */
export function createAntigravityAdapter(host: AdapterHost): AgentAdapter {
  const dataFolder = (accountId: string | null) => dataFolderOf(host.accountEnv(id, accountId))
  return {
    id,
    name: 'Antigravity',
    command,
    args: [],
    getStrategy: () => 'terminal',

    terminalCommand: command,
    terminalCatalog: {
      availableModes: [
        { id: 'default', name: 'Default' },
        { id: 'allow-all', name: 'Allow everything' },
      ],
      currentModeId: 'default',
    },
    terminalModeArgs: (modeId) => (modeId === 'allow-all' ? [flags.allowAll] : []),
    terminalModelArgs: (modelId) => [`${flags.model}=${modelId}`],
    terminalResumeArgs: (conversationId) => [flags.resume, conversationId],
    terminalListSessionIds: async ({ env, cwd }) => listConversationIds(dataFolderOf(env), cwd),
    terminalAddDirArgs: (folders) => folders.flatMap((folder) => [flags.addFolder, folder]),
    terminalSystemPromptFileArgs: (path) => [flags.addFolder, stageRuleFiles(path)],
    terminalResumeSystemPrompt: true,
    terminalWorkspaceMcp: {
      route: 'file',
      launch: ({ name, stdio }, { dir }) => ({
        args: [flags.addFolder, dir],
        files: {
          ...pluginManifest,
          [`${pluginFolder}/mcp_config.json`]: JSON.stringify({ mcpServers: { [name]: stdio } }),
        },
      }),
    },
    terminalKeyFocus: readKeyFocus,
    modeLevels: {
      launchAs: { ask: { modeId: 'default' }, full: { modeId: 'allow-all' } },
      modes: {
        default: { rank: permissionRank('ask'), level: 'ask' },
        'allow-all': { rank: permissionRank('full'), level: 'full' },
      },
    },
    // Only hooks that the `qm` tool installed ever report; a launch of ours follows its output.
    hooks: {
      parseNativeHookPayload: mapInvocationHookEvent,
      readStatusLine: readAntigravityStatusLine,
      reportsWaiting: false,
    },
    mcp: { ...mcp, transports: ['stdio', 'http'] },

    // There is no check before a launch: the program renews its token, and asks for a sign-in in its own terminal.
    isAuthenticated: (env) => isAuthenticated(env, host.fetch),
    verifyTerminalLogin: (env) => (forgetCredential(env), isAuthenticated(env, host.fetch)),
    filterAuthMethods: () => [{ id: 'antigravity-login', name: 'Sign in with Google', type: 'terminal', args: [] }],
    forgetSignInFacts: forgetCredential,
    async readIdentity(env) {
      const label = (await readCredential(env)).credential?.email
      return label ? { label } : null
    },
    ...usageMembers(process.env, host.fetch),

    externalTranscripts: {
      ...antigravityConversations,
      locate: async (conversationId, _folder, accountId) =>
        isSafeId(conversationId)
          ? (await findFile([transcriptPathIn(dataFolder(accountId), conversationId)]))?.path
          : undefined,
      // The conversation is its database; the transcript is only a log of it.
      resumeWithoutLocating: true,
      probeAbsence: (conversationId, _folder, accountId) => probeConversation(dataFolder(accountId), conversationId),
      readTurnFailure: async ({ sessionId, env }) => probeLastStep(dataFolderOf(env), sessionId),
    },
    listExternalSessions: async (folder, stores) => conversationsOf(stores, folder),
    listExternalSessionsShallow: async (stores, limits) => mostRecent(conversationsOf(stores), limits),
    findExternalSession: async (conversationId, stores, folder) =>
      conversationsOf(stores, folder).find(({ sessionId }) => sessionId === conversationId),
  }
}
