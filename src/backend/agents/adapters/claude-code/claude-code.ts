/*
 * Builds the object through which the rest of the backend finds, launches, signs in, updates and
 * reads the history of the `claude` program. Most of the work lies in the imported modules; the
 * factory binds them to the host, which supplies program lookup, account environments, versions
 * and network access. Account ids become configuration folders on the way to the transcript
 * readers, while launch and sign-in members take a ready environment. Several members refer back
 * to the adapter itself, so they pass functions that run later instead of values computed during
 * construction.
 */
import { realpath } from 'node:fs/promises'
import { claudeBridgeMethods } from '#common/agents/claude-bridge.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import { AgentNotInstalledError } from '#backend/agents/launch/launch-errors.ts'
import type { AdapterHost } from '../adapter-host.ts'
import type { AgentAdapter, Environment } from '../agent-adapter.ts'
import { findClaudeCodeCopies } from '../application-copies.ts'
import { npmPackageMembers, wingetMethod } from '../shared/npm-package.ts'
import { completeSubagentTask } from '../shared/subagent-tasks.ts'
import { readClaudeConfig } from './config/config-file.ts'
import { homeLayout } from './account-home.ts'
import { allowedWorkspaceTools } from './allowed-tools.ts'
import { appliedEffortReport } from './applied-effort.ts'
import { claudeMcp } from './config/mcp-servers.ts'
import { forkAtMessage } from './fork.ts'
import { claudeCodeId as id, claudeConfigDir } from './home.ts'
import { forwardedMessageMethod, forwardedMessages, readHostNotification } from './host-messages.ts'
import { fitSettingsToCap, modeLevels, planReview } from './modes.ts'
import { readClaudeSignInStatus } from './program.ts'
import { buildSignInEnvironment, readSignInFields } from './sign-in/form.ts'
import { loginMembers } from './sign-in/members.ts'
import { detectModelRoute, hasSignInVariables } from './sign-in/methods.ts'
import { terminalMembers } from './terminal/members.ts'
import { toolCallAnswerState } from './transcripts/checks.ts'
import {
  bringConversation,
  listStoredSessionIds,
  locateInRoot,
  locateSubagentTranscripts,
  probeTranscript,
} from './transcripts/locate.ts'
import {
  findExternalSession,
  listExternalSessions,
  isOneShotSdkTranscript,
  listExternalSessionsShallow,
} from './transcripts/stored-conversations.ts'
import { ClaudeTitleFold, forgetTitles } from './transcripts/titles.ts'
import { claudeConversations } from './transcripts/translate-line.ts'
import { usageMembers } from './usage/members.ts'
import { parsePlanUsage } from './usage/plan-usage.ts'

const name = 'Claude Code'
/**
 * Goes into both the advice shown when the program is missing and the npm install members, so the
 * two name the same package.
 */
const packageName = '@anthropic-ai/claude-code'

export function createClaudeCodeAdapter(host: AdapterHost): AgentAdapter {
  // Refers to `adapter` before its declaration has run. That works because the lookup happens on a
  // call: calling this while the object literal below is still being evaluated would throw a
  // ReferenceError.
  const findProgram = () => host.resolveProgram(adapter)
  // Worked out anew on each call, so a changed account environment counts from the next transcript
  // lookup on.
  const rootOf = (accountId: string | null) => claudeConfigDir(host.accountEnv(id, accountId))
  // Sign-in variables settle the question first; the program's status is read only without them.
  // The answer has three states: true, false, or neither when the status gives no clear answer.
  // Callers must compare with `=== true` or `!== false`, since a plain truth test would turn
  // unknown into signed out.
  const signInState = async (env: Environment) =>
    // An address alone is no login.
    hasSignInVariables({ ...env, ANTHROPIC_BASE_URL: '' }) || (await readClaudeSignInStatus(findProgram, env)).loggedIn
  // Unknown counts as not signed in here, unlike in `checkAuthenticated`, which lets an unknown
  // state pass. A login is thus confirmed only on a definite yes.
  const isSignedIn = async (env: Environment) => (await signInState(env)) === true

  const adapter: AgentAdapter = {
    id,
    name,
    command: 'claude',
    args: [],
    applicationCopies: findClaudeCodeCopies,
    bridge: id,
    bridgeMadeFor: '2.1.318',
    // Fails before a bridge is started without a program to run. The path is spread last, so it
    // wins over a CLAUDE_CODE_EXECUTABLE that the program's own environment may hold.
    prepareBridgeEnv() {
      const program = findProgram()
      if (program) return { ...program.env, CLAUDE_CODE_EXECUTABLE: program.path }
      const advice = `Install it with "npm install --global ${packageName}", then try again.`
      throw new AgentNotInstalledError(id, name, `${name} was not found on this computer. ${advice}`)
    },

    acpSessionMeta({ settings: given, env, orgModeCap }) {
      // The cap comes before the emptiness test below, so what counts is whether any settings
      // remain after it. An empty object is left out of the options altogether, as is a missing
      // `env`.
      const settings = fitSettingsToCap(given, orgModeCap)
      const options = {
        allowedTools: allowedWorkspaceTools,
        ...(Object.keys(settings).length > 0 && { settings }),
        ...(env && { env }),
      }
      return { claudeCode: { emitRawSDKMessages: forwardedMessages, options } }
    },
    acpExtensions: { notifications: { [forwardedMessageMethod]: readHostNotification }, requests: {} },
    acpExpandsMcpVariables: true,
    acpPromptUsage: 'turn-total',
    acpSleepHostProcesses: [{ name: 'claude' }],
    reportsHostTurnState: true,
    instructionsReachModel: true,
    subagentLifecycle: {
      // The cast has no check at run time: `held` has to be a Map from text to text, or
      // `completeSubagentTask` works on the wrong thing.
      handleLifecycleMessage: (held, message) => completeSubagentTask(held as Map<string, string>, message),
    },
    subagentRelay: {
      resolve: 'bridge-background',
      stop: 'bridge',
      forwardInstruction: (text) => `Send it to that sub-agent with the SendMessage tool, word for word:\n${text}`,
    },
    sessionPlanUsage: { extMethod: claudeBridgeMethods.usage, parse: (answer) => parsePlanUsage(answer, Date.now()) },
    probesEachModel: true,
    appliedEffortReport,
    commandsCacheMaxAgeMs: 5 * 60_000,
    modeLevels,
    planReview,
    mcp: claudeMcp,

    // Does its work on disk and adds no variables to the launch. The conversation is awaited, so
    // the attempt has ended before the launch goes on, and a new session without a handle skips
    // it.
    async prepareLaunch({ resumeHandle, cwd, env }) {
      // Where that fails, the program says itself what it misses.
      if (resumeHandle) await bringConversation(resumeHandle, claudeConfigDir(env), cwd).catch(() => {})
      return { env: {} }
    },
    // A launch is refused only when the program is sure that it is signed out.
    checkAuthenticated: async (env) => (await signInState(env)) !== false,
    checkSignInLanded: isSignedIn,
    isAuthenticated: isSignedIn,
    verifyTerminalLogin: isSignedIn,
    readIdentity,
    ...loginMembers,
    signInForm: { build: buildSignInEnvironment, read: readSignInFields },
    detectModelRoute,

    ...npmPackageMembers(packageName, {
      darwin: [{ id: 'homebrew', command: 'brew install --cask claude-code', shell: 'sh', requires: ['brew'] }],
      win32: [wingetMethod('Anthropic.ClaudeCode')],
    }),
    updateArgs: ['update'],
    // A copy from Homebrew or winget only says how to update it, and ends as if it had done so.
    async prepareUpgrade({ path }) {
      // Package managers usually put a link on the search path, and the link's own path doesn't
      // show who installed the program. A path that doesn't exist makes this reject, and the
      // caller gets that error.
      const real = await realpath(path)
      // For example, `/opt/homebrew/Caskroom/claude-code/2.1.0/claude` gives `claude-code`, hence
      // `brew upgrade --cask claude-code`. Taking the name from the path keeps a differently named
      // cask such as `claude-code@latest` on its own channel. The character class admits no
      // spaces, quotes or semicolons, which matters because the name goes into a command line.
      const cask = /\/Caskroom\/([\w@.-]+)\//.exec(real)?.[1]
      if (cask) return { command: `brew upgrade --cask ${cask}` }
      const isFromWinget = /[\\/]WinGet[\\/]Packages[\\/]/i.test(real)
      return isFromWinget ? { command: 'winget upgrade --source winget --exact --id Anthropic.ClaudeCode' } : {}
    },

    ...usageMembers({
      // The address isn't published. Tokens go there, so no page can set it.
      serviceAddress: process.env.ORVANE_CLAUDE_ACCOUNT_URL?.replace(/\/+$/, '') ?? '',
      // A function, because `adapter` isn't assigned yet while these members are built. The
      // service address above is different: it is read once, when the adapter is created.
      resolveVersion: () => host.programVersion(adapter),
      fetchFn: (url, init) => host.fetch(url, init),
    }),

    homeLayout,
    supportsMultiAccount: true,
    supportsSharedHistory: true,
    accountTranscripts: { listIds: (accountId) => listStoredSessionIds(rootOf(accountId)) ?? undefined },
    externalTranscripts: {
      ...claudeConversations,
      // Searches the root of the given account alone, and turns null into the undefined that this
      // interface uses for not found.
      locate: async (conversationId, folder, accountId) =>
        (await locateInRoot(conversationId, rootOf(accountId), folder)) ?? undefined,
      // Probes the same single root as `locate`, so both answer for the same account. The folder
      // plays no part here.
      probeAbsence: (conversationId, _folder, accountId) => probeTranscript(conversationId, [rootOf(accountId)]),
      title: { create: () => new ClaudeTitleFold(), fromState: (state) => ClaudeTitleFold.fromState(state) },
      locateSubagents: locateSubagentTranscripts,
      toolCallAnswerState,
    },
    listExternalSessions,
    listExternalSessionsShallow,
    isOneShotTranscript: isOneShotSdkTranscript,
    findExternalSession,
    forkAtMessage: (request) => forkAtMessage(host, request),
    disposeHistory: forgetTitles,

    ...terminalMembers(findProgram),
  }
  return adapter
}

/**
 * Takes the identity from the configuration file without running the program. The e-mail address
 * is required: an account entry that has only an organization name gives null, and one that has
 * only an address gives a label without `detail`.
 */
function readIdentity(env: Environment) {
  const account = recordOf(readClaudeConfig(env)?.oauthAccount)
  const email = textOf(account?.emailAddress)
  const detail = textOf(account?.organizationName)
  return email ? { label: email, ...(detail && { detail }) } : null
}
