/*
 * Builds the adapter through which the backend launches, reads and controls Codex. Most abilities
 * come from neighbouring modules and are spread into one object; what is written out here needs
 * the host, which resolves the program, gives an account's environment and supplies `fetch`.
 * Requests to the program go through `ask`, which starts its app server for the usage members and
 * for forks. Reads of past conversations instead find the rollout files under the home that the
 * given environment names.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import { scriptStart } from '#backend/agents/launch/discovery/agent-program.ts'
import { AgentNotInstalledError } from '#backend/agents/launch/launch-errors.ts'
import type { AdapterHost } from '../adapter-host.ts'
import type { AgentAdapter } from '../agent-adapter.ts'
import { findCodexCopies } from '../application-copies.ts'
import type { ForkRequest } from '../members/history.ts'
import { npmPackageMembers } from '../shared/npm-package.ts'
import { shownPath } from '../shared/shown-path.ts'
import { homeOf } from '../shared/stored-files.ts'
import { askAppServer, type AskCodex } from './app-server.ts'
import { restrictChatMode } from './config/chat-mode.ts'
import { carryHookTrust } from './config/hook-trust.ts'
import { codexMcp } from './config/mcp-servers.ts'
import { codexHome, codexId as id, homeLayout } from './home.ts'
import { codexHooks } from './hooks.ts'
import { modeLevels } from './modes.ts'
import { nativeBinary } from './native-program.ts'
import { locateChildRollouts } from './rollouts/children.ts'
import { locateRollout } from './rollouts/files.ts'
import { findTurnOfMessage, verifyFork } from './rollouts/forks.ts'
import { readLastPrompts, readLastRateLimits, readTurnFailure } from './rollouts/last-turn.ts'
import { storedThreads } from './rollouts/stored-threads.ts'
import { titleFolds } from './rollouts/title.ts'
import { codexConversations } from './rollouts/translate-line.ts'
import { hasOwnProvider, readUsageIdentity, signInMembers } from './sign-in.ts'
import { terminalMembers } from './terminal.ts'
import { findAccountService, usageMembers } from './usage/members.ts'

const name = 'Codex'
const packageName = '@openai/codex'

export function createCodexAdapter(host: AdapterHost): AgentAdapter {
  function requireProgram() {
    // Names `adapter`, which is declared further down. That works because this runs only when a
    // member is called, after the object exists; a call while the adapter is still being built
    // would throw.
    const program = host.resolveProgram(adapter)
    if (program) return program
    const advice = `Install it with "npm install --global ${packageName}", then try again.`
    throw new AgentNotInstalledError(id, name, `${name} was not found on this computer. ${advice}`)
  }
  const ask: AskCodex = async (env, method, params) => {
    const program = requireProgram()
    // The program's own variables go last and win over those of the caller. It runs in the home
    // folder, so no project folder is the working directory of a request.
    return askAppServer(
      { ...scriptStart(program.path, []), env: { ...env, ...program.env }, cwd: homeOf(env) },
      method,
      params,
    )
  }

  async function forkAtMessage({ conversationId: threadId, messageId, worktreePath: cwd, ...request }: ForkRequest) {
    // Variables of the request win over those of the account. The same `env` serves the lookup and
    // the program, so both work on one Codex home and the new rollout is looked for where it was
    // written.
    const env = { ...host.accountEnv(id, request.accountId), ...request.env }
    const locate = (thread: string) => locateRollout(codexHome(env), thread)
    const lastTurnId = threadId && (await findTurnOfMessage(threadId, messageId, cwd, locate))
    // Without a thread, or without a turn for the message, nothing has been copied yet, and
    // undefined says that no fork was made. Failures after this point throw instead.
    if (!lastTurnId) return undefined
    const answer = await ask(env, 'thread/fork', { threadId, lastTurnId, excludeTurns: true })
    // An answer without a thread id becomes an empty id and is left to the check below, which
    // looks at the copy itself before its id is handed out.
    const forkId = textOf(recordOf(recordOf(answer)?.thread)?.id) ?? ''
    const verdict = await verifyFork({ forkId, cwd, messageId }, locate)
    if (!verdict.ok) throw new Error(`Codex could not copy the conversation: ${verdict.reason}.`)
    return forkId
  }

  const adapter: AgentAdapter = {
    id,
    name,
    command: 'codex',
    args: [],
    nativeBinary,
    applicationCopies: findCodexCopies,
    bridge: id,
    bridgeMadeFor: '0.172.0',
    // Throws when the program isn't found, so a chat's bridge isn't prepared without one.
    // CODEX_PATH goes last, so the program's own variables can't replace it.
    prepareBridgeEnv() {
      const program = requireProgram()
      return { ...program.env, CODEX_PATH: program.path }
    },
    // The two parts set different variables, INITIAL_AGENT_MODE and CODEX_CONFIG, so neither
    // overwrites the other. A terminal launch gets no variables from here.
    prepareLaunch: ({ env, strategy }) => ({
      env: strategy === 'acp' ? { ...restrictChatMode(env), ...carryHookTrust(env, strategy)?.env } : {},
    }),

    // "Editing files", and "Edit files" where it asks: nobody could decide on that from a list or a notification.
    toolCallTitle({ title, content, locations }, worktreePath) {
      if (title !== 'Editing files' && title !== 'Edit files') return undefined
      // A file can come both as a diff and as a location. The set is built from the shown paths,
      // so it is named once, as in `Edit a.ts, b.ts`; without any path the title stays as it was.
      const changed = [...(content ?? []).filter((item) => item.type === 'diff'), ...(locations ?? [])]
      const paths = new Set(changed.map(({ path }) => shownPath(path, worktreePath)))
      return paths.size > 0 ? `Edit ${[...paths].join(', ')}` : undefined
    },
    acpPromptUsage: 'turn-total',
    acpSleepHostProcesses: [{ name: 'codex' }, { name: 'codex-code-mode-host' }],
    terminalSleepHostProcesses: [{ name: 'codex-code-mode-host' }],
    subagentRelay: {
      resolve: 'thread-path',
      stop: 'parent',
      forwardInstruction: (text) =>
        `Send it to that sub-agent with your tool for messages to agents, word for word:\n${text}`,
      stopInstruction: () => 'Interrupt that sub-agent now, and go on without it.',
    },
    // A provider of the person's own that refuses its key has signed nobody out.
    async promptAuthRefusal({ env, acpSessionId, since }) {
      // A failure without a time counts as time 0 and so as older than any later `since`. This
      // keeps an earlier refusal from being blamed on the current prompt.
      const last = hasOwnProvider(env) ? await readTurnFailure(codexHome(env), acpSessionId) : null
      return last && (last.failureAt ?? 0) >= since ? last.failure : null
    },
    readTurnRateLimits: ({ env, acpSessionId }) => readLastRateLimits(codexHome(env), acpSessionId),
    readTurnPrompts: ({ env, acpSessionId, ...turn }) => readLastPrompts(codexHome(env), acpSessionId, turn),
    modeLevels,
    mcp: codexMcp,
    hooks: codexHooks,
    probesEachModel: true,
    // Empty when no identity can be read, since a string is needed here.
    launchCatalogIdentity: (env) => readUsageIdentity(env) ?? '',

    ...signInMembers,
    ...usageMembers(ask, findAccountService(process.env, host.fetch)),
    ...npmPackageMembers(packageName, {
      darwin: [{ id: 'homebrew', command: 'brew install --cask codex', shell: 'sh', requires: ['brew'] }],
    }),
    updateArgs: ['update'],

    supportsMultiAccount: true,
    supportsSharedHistory: true,
    homeLayout,
    externalTranscripts: {
      ...codexConversations,
      // Looks in the home of the given account, and turns a null result into undefined.
      locate: async (threadId, _folder, accountId) =>
        (await locateRollout(codexHome(host.accountEnv(id, accountId)), threadId)) ?? undefined,
      title: titleFolds,
      readTurnFailure: ({ sessionId, env, ...options }) => readTurnFailure(codexHome(env), sessionId, options),
      locateSubagents: locateChildRollouts,
    },
    ...storedThreads,
    forkAtMessage,

    ...terminalMembers,
  }
  return adapter
}
