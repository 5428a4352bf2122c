/*
 * Builds the adapter through which the host launches Copilot, signs accounts in and reads stored
 * conversations, mostly by joining members made in the neighbouring modules. The mode table is
 * computed once, when the module loads, and shared by the adapters that the factory makes; the
 * factory binds the rest to one host. An account id becomes an environment through that host, and
 * the environment decides where settings and conversations lie. Control comes in by two main
 * paths: before a launch, a stored grant may have to be taken back, and after a prompt, the event
 * log is asked whether the turn failed.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import type { ToolCallUpdate } from '#common/session/acp.ts'
import type { AdapterHost } from '../adapter-host.ts'
import type { AgentAdapter, Environment } from '../agent-adapter.ts'
import { levelsOfModes } from '../shared/mode-levels.ts'
import { npmPackageMembers, wingetMethod } from '../shared/npm-package.ts'
import { shownPath } from '../shared/shown-path.ts'
import { isSafeId, namesIn, statusOf } from '../shared/stored-files.ts'
import { createChatExtensions } from './chat-extensions.ts'
import { eventSubscription, readTurnFailure } from './event-facts.ts'
import { copilotHome, copilotId as id, eventsPath, hasOwnProvider, modeIdOf, sessionStateDir } from './home.ts'
import { mcp } from './mcp.ts'
import { enrichCapabilities, launchConfigArgs, probeLaunchCatalog } from './options.ts'
import { copilotName, signInMembers } from './sign-in.ts'
import {
  findExternalSession,
  forgetWorkspaces,
  listExternalSessions,
  listExternalSessionsShallow,
} from './stored-conversations.ts'
import { takeBackAllowAll } from './stored-grants.ts'
import { hooks, terminalMembers } from './terminal.ts'
import { tokenVariables } from './token.ts'
import { copilotConversations } from './translate-line.ts'
import { fetchUsage } from './usage.ts'

/**
 * One table gives two views: `modes` is looked up by the full mode id when a launch is prepared,
 * and `launchAs` goes into the adapter's levels, where its entry for `full` is replaced by the
 * option `allow_all`.
 */
const { launchAs, modes } = levelsOfModes([
  { id: modeIdOf('plan'), level: 'plan' },
  { id: modeIdOf('agent'), level: 'ask' },
  // Autopilot switches `allow_all` on.
  { id: modeIdOf('autopilot'), level: 'full' },
])

/**
 * The log may end with the failure of an earlier prompt, so a failure counts only from `since` on.
 * With `since` at 1000, one at 900 gives undefined and one at 1000 is returned. A failure without
 * a readable time is taken as 0 and so doesn't pass for a new one.
 */
async function readPromptFailure(prompt: { env: Environment; acpSessionId: string; since: number }) {
  const last = await readTurnFailure({ sessionId: prompt.acpSessionId, env: prompt.env })
  return last?.failure && (last.failureAt ?? 0) >= prompt.since ? last.failure : undefined
}

/**
 * A title that says what a request for permission is about. Copilot names a command after what its model says it is
 * for, and calls a change only "Edit file": nobody could decide on that from a list or a notification.
 */
function titleOfRequest({ title, rawInput, locations }: Partial<ToolCallUpdate>, worktreePath: string) {
  const input = recordOf(rawInput)
  // Only a request lists the commands.
  if (input?.commands) return textOf(input.command)
  // The pattern is anchored at both ends, so a longer title that merely begins with one of these
  // phrases gives undefined.
  if (!title || !/^(?:Create file|Edit file|Access paths outside trusted directories)$/.test(title)) return undefined
  // With the shown paths `a.ts` and `b.ts`, the title becomes `Edit file: a.ts, b.ts`. Without
  // locations there is nothing to add, and the result is undefined.
  const paths = (locations ?? []).map(({ path }) => shownPath(path, worktreePath))
  return paths.length > 0 ? `${title}: ${paths.join(', ')}` : undefined
}

export function createCopilotAdapter(host: AdapterHost): AgentAdapter {
  // Asks the host on each call and keeps no environment, so the adapter holds no copy that could
  // grow stale.
  const envOf = (accountId: string | null) => host.accountEnv(id, accountId)

  // Needs a name of its own because the sign-in members ask the host for the version of this very
  // adapter. They get an arrow function, which reads the constant only after it has been assigned.
  const adapter: AgentAdapter = {
    id,
    name: copilotName,
    command: 'copilot',
    args: ['--acp'],
    acpLaunchConfigArgs: launchConfigArgs,
    async prepareLaunch({ strategy, resumeHandle, overrides: { modeId = '', configOverrides }, env }) {
      // An empty or unknown mode id restricts nothing, so it leaves a stored grant alone. So does
      // an explicit `allow_all` of `on`, even beside the plan or agent mode.
      const isToAsk = modes[modeId] && modes[modeId].level !== 'full' && configOverrides?.allow_all !== 'on'
      // Awaited, so that the preparation doesn't finish while the grant still stands. It needs a
      // handle, since only a resumed conversation can carry a grant from before.
      if (strategy === 'terminal' && resumeHandle && isToAsk) await takeBackAllowAll(resumeHandle, env)
      return { env: {} }
    },
    acpExtensions: createChatExtensions(),
    acpClientMeta: eventSubscription,
    forgetsAlwaysAllowed: true,
    toolCallTitle: titleOfRequest,
    readTurnFailure: readPromptFailure,
    // A provider of the person's own that refuses its key has signed nobody out.
    promptAuthRefusal: async (prompt) => (hasOwnProvider(prompt.env) && (await readPromptFailure(prompt))) || null,
    // Copilot's package starts the program itself as a child.
    acpSleepHostProcesses: [{ name: 'copilot' }],
    terminalSleepHostProcesses: [{ name: 'copilot' }],
    modeLevels: {
      modeConfigOptionId: 'mode',
      permissionOptions: ['allow_all'],
      liveModeObservable: { acp: true, terminal: true },
      refuseUnappliedRestriction: true,
      launchAs: { ...launchAs, full: { configOption: { id: 'allow_all', value: 'on' } } },
      modes,
    },
    probeLaunchCatalog,
    launchCatalogIdentity: (env) => (hasOwnProvider(env) ? 'own provider' : 'GitHub'),
    enrichCapabilities,

    ...signInMembers(host.fetch, () => host.programVersion(adapter)),
    fetchUsage: (env, request) => fetchUsage(host.fetch, env, request),
    // With a provider of the person's own, the requests don't draw on a GitHub plan, so there is
    // no usage to show.
    hasPlanUsage: (env) => !hasOwnProvider(env),

    ...npmPackageMembers('@github/copilot', {
      darwin: [{ id: 'homebrew', command: 'brew install copilot-cli', shell: 'sh', requires: ['brew'] }],
      win32: [wingetMethod('GitHub.Copilot')],
    }),
    updateArgs: ['update'],

    supportsMultiAccount: true,
    supportsSharedHistory: true,
    homeLayout: {
      configDir: copilotHome,
      // `copilotHome` looks at this variable first, so setting it moves the settings, MCP files
      // and conversations of an account together.
      envFor: (folder) => ({ COPILOT_HOME: folder }),
      sharedEntries: [
        ...['settings.json', 'mcp-config.json', 'lsp-config.json', 'copilot-instructions.md'].map(
          (name) => ({ name, kind: 'file' }) as const,
        ),
        ...['agents', 'hooks', 'instructions', 'skills'].map((name) => ({ name, kind: 'dir' }) as const),
      ],
      historyEntries: ['session-state'],
      loginVariables: tokenVariables,
      carriesLoginPointer: true,
    },
    accountTranscripts: {
      // The folder names serve as session ids. Those that fail `isSafeId` are dropped here because
      // an id later becomes part of a path.
      listIds: async (accountId) => new Set((await namesIn(sessionStateDir(envOf(accountId)))).filter(isSafeId)),
    },
    externalTranscripts: {
      ...copilotConversations,
      // The folder plays no part: a conversation is found by its id under the account's home
      // alone.
      async locate(sessionId, _folder, accountId) {
        const path = eventsPath(sessionId, envOf(accountId))
        // Building the path touches no file, so the id is still checked before the disk is asked.
        // A rejected id and a missing log both give undefined.
        return isSafeId(sessionId) && (await statusOf(path)) ? path : undefined
      },
      readTurnFailure,
    },
    listExternalSessions,
    listExternalSessionsShallow,
    findExternalSession,
    disposeHistory: forgetWorkspaces,

    ...terminalMembers,
    hooks,
    mcp,
  }
  return adapter
}
