/*
 * Builds the one object through which the host knows Cursor: how to launch it, sign in, share its
 * files between accounts and find its chats. The object mostly wires together functions of the
 * neighbouring modules; only the sign-in state is worked out here. All paths of an account start
 * from `cursorHome` of the environment passed in, so the same adapter serves several accounts.
 */
import { join } from 'node:path'
import { recordOf, textOf } from '#common/json/read.ts'
import type { AdapterHost } from '../adapter-host.ts'
import type { AgentAdapter, Environment } from '../agent-adapter.ts'
import { createJsonMcpSupport } from '../mcp/json-mcp-support.ts'
import { readQuestionAtEnd } from '../shared/key-focus.ts'
import { levelsOfModes } from '../shared/mode-levels.ts'
import { askAboutSignIn } from '../shared/sign-in-unknown.ts'
import { readRecordFile } from '../shared/stored-files.ts'
import { cursorHome, cursorId as id, homeVariable, installCommands, keyVariable, modes, names } from './layout.ts'
import { readTurnFailure, trustWorkspace } from './projects.ts'
import { acpExtensions } from './requests.ts'
import {
  findCursorStore,
  findExternalSession,
  listExternalSessions,
  listExternalSessionsShallow,
  listTerminalChatIds,
} from './stored-conversations.ts'

/**
 * Offered in `filterAuthMethods` and compared in `describeAuthMethod`; the two must use the same
 * id, or the login would lose its limit to the default account.
 */
const loginMethodId = 'cursor_login'
const script = { id: 'script', command: installCommands.posix, shell: 'bash', requires: ['curl'] } as const
/**
 * Lies in the workspace's own `.cursor` folder, which the variable for the home does not move.
 */
const projectMcpFile = (cwd: string) => join(cwd, '.cursor', names.mcp)

/**
 * Nothing of this adapter was tried with the real program: see `layout.ts`. In a terminal there are no hooks, so
 * sessions follow the output.
 */
export function createCursorAdapter(host: AdapterHost): AgentAdapter {
  // Three answers are possible: a key in the environment settles it without running the program,
  // otherwise the text of `status` decides, and text that matches neither pattern gives `unknown`.
  async function signInState(env: Environment): Promise<boolean | 'unknown'> {
    if (env[keyVariable]) return true
    // `adapter` is declared further down. This works because the function runs only once the
    // adapter has been built and handed out.
    const status = await askAboutSignIn(() => host.resolveProgram(adapter), ['status'], env, 'Cursor')
    // Has to come before the next test: "not logged in" also contains "logged in" and would
    // otherwise count as signed in.
    if (/not (logged in|authenticated)/i.test(status)) return false
    return /logged in|login successful/i.test(status) || 'unknown'
  }
  // The comparison with `true` matters, since the string `unknown` is truthy and would pass for a
  // sign-in.
  const isSignedIn = async (env: Environment) => (await signInState(env)) === true

  const adapter: AgentAdapter = {
    id,
    name: 'Cursor',
    command: names.program,
    args: ['acp'],
    acpExtensions,
    modeLevels: { modeConfigOptionId: 'mode', liveModeObservable: { acp: true }, ...levelsOfModes(modes) },
    planReview: { planModeId: 'plan', implementMode: { fromModeIds: ['plan'], modeId: 'agent' } },

    // A launch is refused only when the program is sure that it is signed out.
    checkAuthenticated: async (env) => (await signInState(env)) !== false,
    checkSignInLanded: isSignedIn,
    isAuthenticated: isSignedIn,
    verifyTerminalLogin: isSignedIn,
    // The label is the email address in Cursor's config file. Without a file, a record or an
    // address there is no identity, which is no error.
    async readIdentity(env) {
      const config = await readRecordFile(join(cursorHome(env), names.config))
      const label = textOf(recordOf(config?.authInfo)?.email)
      return label ? { label } : null
    },
    filterAuthMethods: () => [
      { id: loginMethodId, name: 'Sign in with Cursor', type: 'terminal', args: ['login'] },
      { id: 'cursor-api-key', name: 'API key', type: 'env_var', vars: [{ name: keyVariable, label: 'API key' }] },
    ],
    // The login lies in the system's keyring, which all homes share.
    describeAuthMethod: (method) => (method.id === loginMethodId ? { defaultAccountOnly: true } : null),

    installers: {
      linux: [script],
      darwin: [script],
      win32: [{ id: 'script', command: installCommands.windows, shell: 'powershell' }],
    },
    updateArgs: ['update'],

    supportsMultiAccount: true,
    supportsSharedHistory: true,
    homeLayout: {
      configDir: cursorHome,
      // The folder takes the place of the whole `.cursor` folder, not of its parent, as
      // `cursorHome` uses the variable unchanged.
      envFor: (folder) => ({ [homeVariable]: folder }),
      sharedEntries: [
        { name: names.mcp, kind: 'file' },
        ...['commands', 'rules', 'skills'].map((name) => ({ name, kind: 'dir' }) as const),
      ],
      historyEntries: [names.chats, names.acpSessions],
      loginVariables: [keyVariable],
    },
    externalTranscripts: {
      // The account's environment decides which home is searched. A chat without a store gives
      // undefined.
      locate: async (chatId, folder, accountId) =>
        (await findCursorStore(chatId, folder, host.accountEnv(id, accountId)))?.path,
      readTurnFailure,
    },
    listExternalSessions,
    listExternalSessionsShallow,
    findExternalSession,

    terminalCommand: names.program,
    // `agent` gets no flag, while `plan` becomes `--mode=plan`.
    terminalModeArgs: (modeId) => (modeId === 'agent' ? [] : [`--mode=${modeId}`]),
    terminalModelArgs: (modelId) => [`--model=${modelId}`],
    terminalLaunchModelOptionId: 'model',
    terminalKeyFocus: readQuestionAtEnd(/Workspace Trust Required|Run this command\?|\(y\)/),
    terminalResumeArgs: (chatId) => [`--resume=${chatId}`],
    terminalInteractiveResumeArgs: () => ['ls'],
    terminalListSessionIds: ({ cwd, env }) => listTerminalChatIds(cwd, env),
    markFolderTrusted: (env, folder) => trustWorkspace(cursorHome(env), folder),
    mcp: createJsonMcpSupport({
      mode: 0o600,
      // Follows the account's home, unlike the project's file. The mode 0o600 above lets only the
      // owner read and write.
      user: (env) => join(cursorHome(env), names.mcp),
      project: (cwd) => [projectMcpFile(cwd)],
      projectAdd: projectMcpFile,
    }),
  }
  return adapter
}
