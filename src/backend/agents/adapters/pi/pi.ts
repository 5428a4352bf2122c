import { AgentNotInstalledError, AgentRuntimeUnsupportedError } from '#backend/agents/launch/launch-errors.ts'
import type { AdapterHost } from '../adapter-host.ts'
import type { AgentAdapter, Environment } from '../agent-adapter.ts'
import { askProgram } from '../shared/ask-program.ts'
import { npmPackageMembers } from '../shared/npm-package.ts'
import { askAboutSignIn } from '../shared/sign-in-unknown.ts'
import { piAgentDir, piId as id } from './home.ts'
import { hooks } from './hooks.ts'
import { mcp } from './mcp.ts'
import {
  findExternalSession,
  listExternalSessions,
  listExternalSessionsShallow,
  locateSession,
} from './stored-conversations.ts'
import { readTurnFailure } from './turn-failure.ts'
import { terminalMembers } from './terminal.ts'
import { forgetTitles, titleFold } from './titles.ts'
import { piConversations } from './translate-line.ts'

const name = 'Pi'
const packageName = '@earendil-works/pi-coding-agent'
const answerTimeoutMs = 15_000

/** Pi asks no permission, and the modes of its bridge are thinking levels, so this adapter has no `modeLevels`. */
export function createPiAdapter(host: AdapterHost): AgentAdapter {
  const findProgram = () => host.resolveProgram(adapter)
  // Pi has no login of its own: it works when any of its many providers gives it a model.
  const hasModels = async (env: Environment) =>
    /^provider\s+model/m.test(await askAboutSignIn(findProgram, ['--list-models'], env, name))

  const adapter: AgentAdapter = {
    id,
    name,
    command: 'pi',
    args: [],
    bridge: id,
    bridgeMadeFor: '0.81.0',
    fixedLevel: 'full',
    acpIgnoresMcpServers: true,
    prepareBridgeEnv() {
      const program = findProgram()
      // On Windows the bridge can start a command file, but no script.
      if (program)
        return { ...program.env, PI_ACP_PI_COMMAND: program.launcher, PI_ACP_ENABLE_EMBEDDED_CONTEXT: 'true' }
      const advice = `Install it with "npm install --global ${packageName}", then try again.`
      throw new AgentNotInstalledError(id, name, `${name} was not found on this computer. ${advice}`)
    },
    async prepareLaunch({ cliVersion, env }) {
      // Under an older Node.js it ends before it says a word, and its bridge then tells only of a closed stream.
      if (cliVersion === null && (await askProgram(findProgram, ['--version'], env, answerTimeoutMs)) === '') {
        const advice = 'It needs Node.js 22.19 or newer: run "pi --version" in a terminal to see what is wrong.'
        throw new AgentRuntimeUnsupportedError(id, name, `${name} does not start. ${advice}`)
      }
      return { env: {} }
    },
    acpSleepHostProcesses: [{ name: 'pi' }],
    readTurnFailure,
    // What Pi's own screen shows as it starts.
    isBridgeMessage: (text) => /^(pi v\d\S*\n---\n|New version available: v\d)/.test(text),

    // No preflight: asking takes as long as starting, and the bridge itself refuses a conversation without a model.
    isAuthenticated: hasModels,
    checkSignInLanded: hasModels,
    verifyTerminalLogin: hasModels,
    // The bridge would have a shell start the command file of Windows, and not quote its path.
    prepareAuthMethod: (method) => ({ ...method, args: [] }),
    describeAuthMethod: ({ type }) =>
      type === 'terminal'
        ? { name: 'Sign in with Pi', description: 'Type /login in Pi, and /quit when you are done.' }
        : null,

    ...npmPackageMembers(packageName),
    updateArgs: ['update', 'self'],

    homeLayout: {
      configDir: piAgentDir,
      envFor: (folder) => ({ PI_CODING_AGENT_DIR: folder }),
      sharedEntries: [],
      historyEntries: ['sessions'],
    },
    externalTranscripts: {
      ...piConversations,
      locate: (sessionId, folder) => locateSession(sessionId, folder, host.accountEnv(id, null)),
      title: titleFold,
    },
    listExternalSessions,
    listExternalSessionsShallow,
    findExternalSession,
    disposeHistory: forgetTitles,

    ...terminalMembers,
    hooks,
    mcp,
  }
  return adapter
}
