/*
 * Builds the adapter through which the program starts, resumes and inspects OpenCode, both as a
 * chat over ACP and in a terminal. It mostly joins functions of the neighbouring modules into one
 * object and adds the command-line arguments. What concerns a stored session takes the same path:
 * `locateSession` finds the database of the account that holds it, and a second function reads the
 * cost or failure there. Those databases are kept open between reads, so `disposeHistory` has to
 * be called when the adapter is no longer needed.
 */
import { join } from 'node:path'
import { entryFile } from '#backend/foundation/entries.ts'
import { finiteNumberOf } from '#common/json/read.ts'
import type { AdapterHost } from '../adapter-host.ts'
import type { AgentAdapter, Environment } from '../agent-adapter.ts'
import { levelsOfModes } from '../shared/mode-levels.ts'
import { npmPackageMembers } from '../shared/npm-package.ts'
import { readRecordFile } from '../shared/stored-files.ts'
import { childSessionMethod, readChildSessionEvent } from './child-sessions.ts'
import { readKeyFocus } from './key-focus.ts'
import { dataDir, forgetListings, openCodeId as id } from './home.ts'
import { hooks } from './hooks.ts'
import { launchConfigEnv, loadsPluginsAtOnce, pluginEnv } from './launch-config.ts'
import { mcp } from './mcp.ts'
import { lookUpCost } from './session-rows.ts'
import { closeStores } from './store.ts'
import {
  checkResume,
  findExternalSession,
  listExternalSessions,
  listExternalSessionsShallow,
  locateSession,
  probeSession,
} from './stored-conversations.ts'
import { readFailure, readSignInFailure } from './turn-failures.ts'

/**
 * The providers are the top-level keys of `auth.json` in the account's data folder. Without a
 * readable record the list is empty, which counts as not signed in.
 */
const listProviders = async (env: Environment) =>
  Object.keys((await readRecordFile(join(dataDir(env), 'auth.json'))) ?? {})

/**
 * One stored provider is enough. The credentials themselves are not tried, so an expired login
 * still counts.
 */
const hasLogin = async (env: Environment) => (await listProviders(env)).length > 0

export function createOpenCodeAdapter(host: AdapterHost): AgentAdapter {
  // Members that get just an account id need its environment first, as that decides which
  // databases belong to the account.
  const envOf = (accountId: string | null) => host.accountEnv(id, accountId)

  return {
    id,
    name: 'OpenCode',
    command: 'opencode',
    args: ['acp'],
    // Only a chat gets the plugin, and only when OpenCode can load it at once; otherwise the
    // environment stays as it was. A resume is checked here, before anything starts, and
    // `checkResume` throws to stop the launch. Without a session id the result has no
    // `resumeSource` at all.
    prepareLaunch: ({ resumeHandle: sessionId, resumeSource: source, cwd, env, cliVersion, strategy }) => ({
      env: strategy === 'acp' && loadsPluginsAtOnce(env) ? pluginEnv(env, entryFile('opencode-plugin')) : {},
      ...(sessionId && { resumeSource: checkResume({ sessionId, cwd, env, source, cliVersion }) }),
    }),
    acpExtensions: { notifications: { [childSessionMethod]: readChildSessionEvent }, requests: {} },
    forgetsAlwaysAllowed: true,
    // Null stands for no refusal, and also for a session that none of the account's databases
    // holds.
    promptAuthRefusal({ env, acpSessionId, since }) {
      const path = locateSession(acpSessionId, env)
      return path ? readSignInFailure(path, acpSessionId, since) : null
    },
    // Takes the status of a failure of any provider, where `promptAuthRefusal` is limited to
    // refused sign-ins. A status that is not a finite number becomes undefined.
    readFailureStatus({ env, acpSessionId, since }) {
      const path = locateSession(acpSessionId, env)
      return path ? finiteNumberOf(readFailure(path, acpSessionId, since)?.status) : undefined
    },
    // OpenCode's modes are agents. The person's configuration says what `build` may do without asking: by default, everything.
    modeLevels: {
      modeConfigOptionId: 'mode',
      liveModeObservable: { acp: true, terminal: true },
      refuseUnappliedRestriction: true,
      ...levelsOfModes([
        { id: 'plan', level: 'plan' },
        { id: 'build', level: 'auto' },
      ]),
    },

    // No preflight: it brings models that need no login, and reads keys from many variables and files.
    isAuthenticated: async () => true,
    checkSignInLanded: hasLogin,
    verifyTerminalLogin: hasLogin,
    // The label joins the provider names, such as `anthropic, openai`. It tells what is signed in
    // to, not who the person is.
    async readIdentity(env) {
      const providers = await listProviders(env)
      return providers.length > 0 ? { label: providers.join(', ') } : null
    },
    // The method that it advertises only tells the person to run this.
    filterAuthMethods: () => [
      {
        id: 'opencode-login',
        name: 'Sign in to a provider',
        description: 'Choose a model provider, and sign in to it.',
        type: 'terminal',
        args: ['auth', 'login'],
      },
    ],

    ...npmPackageMembers('opencode-ai'),
    updateArgs: ['upgrade'],

    supportsMultiAccount: true,
    // OpenCode's configuration lies elsewhere, and so is the same for all accounts.
    homeLayout: {
      configDir: dataDir,
      // Moving the data folder moves the logins and the conversations with it, which keeps
      // accounts apart.
      envFor: (folder) => ({ XDG_DATA_HOME: folder }),
      sharedEntries: [],
      historyEntries: [],
      loginVariables: ['OPENCODE_API_KEY'],
    },
    externalTranscripts: {
      // The folder is not needed, since the account's environment already leads to its databases.
      // A given source narrows the search to one of them.
      locate: (sessionId, _folder, accountId, source) => locateSession(sessionId, envOf(accountId), source),
      // Tells an unreadable database from a missing session, so that a conversation isn't taken
      // for deleted because a read failed.
      probeAbsence: (sessionId, _folder, accountId) => probeSession(sessionId, envOf(accountId)),
    },
    listExternalSessions,
    listExternalSessionsShallow,
    findExternalSession,
    // Closes the connections that would otherwise wait for their idle timers, and drops the
    // remembered listings as well.
    disposeHistory() {
      closeStores()
      forgetListings()
    },

    terminalCommand: 'opencode',
    terminalModeArgs: (modeId) => [`--agent=${modeId}`],
    terminalModelArgs: (modelId) => [`--model=${modelId}`],
    terminalLaunchModelOptionId: 'model',
    terminalReadyBy: 'line',
    terminalInterruptKeys: ['\x1b', '\x1b'],
    terminalWakeRoutes: ['typed'],
    terminalKeyFocus: readKeyFocus,
    terminalResumeArgs: (sessionId) => ['--session', sessionId],
    // Forking needs the session to fork from, so `--fork` goes along with `--session` and does not
    // replace it.
    terminalForkArgs: (sessionId) => ['--session', sessionId, '--fork'],
    terminalWorkspaceMcp: {
      route: 'env',
      // Adds the server to the configuration in the environment, merged with what the person has
      // there. The token travels as a header, and `oauth` is off so that OpenCode does not start a
      // login of its own.
      launch({ name, url, token }, { env }) {
        const server = { type: 'remote', url, headers: { Authorization: `Bearer ${token}` }, oauth: false }
        return { env: launchConfigEnv(env, { mcp: { [name]: server } }) }
      },
    },
    async terminalSessionCost({ sessionId, env }) {
      const path = locateSession(sessionId, env)
      const cost = path ? lookUpCost(path, sessionId) : undefined
      // An unreadable or negative cost gives undefined rather than zero, so it is not shown as a
      // free session.
      return cost?.status === 'found' ? { amount: cost.value, currency: 'USD' } : undefined
    },
    hooks,
    mcp,
  }
}
