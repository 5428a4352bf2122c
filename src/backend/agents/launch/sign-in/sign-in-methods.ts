import type { AdvertisedAuthMethod, AuthMethodDescriptor } from '#common/agents/auth-methods.ts'
import { isText } from '#common/json/checks.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { AgentAdapter, Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { AgentLaunching } from '../agent-launching.ts'
import { prepareAuthMethods, readAdvertisedMethods } from '../auth-methods.ts'
import { scriptStart } from '../discovery/agent-program.ts'
import { buildAcpLaunchArgs } from '../launch-command.ts'
import { AgentNotInstalledError } from '../launch-errors.ts'
import { programNotFound } from '../program-not-found.ts'
import type { ProgramToRun } from '../piped-program.ts'
import { withAgentConnection } from './agent-connection.ts'

/**
 * The ways to sign an agent in, and the programs that they run. Each `accountId` is an answer of `AccountScopes.scope`.
 */
export interface SignInMethods {
  /** The methods to offer. Starts the agent to ask for them, unless a session has done so. */
  list(adapter: AgentAdapter): Promise<AuthMethodDescriptor[]>
  /** How to start the agent itself, which speaks the protocol. */
  agentProgram(adapter: AgentAdapter, accountId: string | null): Promise<ProgramToRun>
  /** How to start the program of a terminal method or a sign-in spec. */
  signInProgram(adapter: AgentAdapter, method: AdvertisedAuthMethod, accountId: string | null): Promise<ProgramToRun>
}

const askTimeoutMs = 30_000

export function createSignInMethods({
  accounts,
  launchCommands,
  programs,
  signIns,
}: Pick<AgentLaunching, 'accounts' | 'launchCommands' | 'programs' | 'signIns'>): SignInMethods {
  const asking = new Map<string, Promise<readonly AdvertisedAuthMethod[]>>()

  async function agentProgram(adapter: AgentAdapter, accountId: string | null): Promise<ProgramToRun> {
    await accounts.awaitReady(adapter.id, accountId)
    const env = await signIns.launchEnvOf(adapter, accountId)
    const launch = launchCommands.buildLaunchCommand(adapter)
    if (!launch) throw programNotFound(adapter)
    return { command: launch.command, args: buildAcpLaunchArgs(adapter, launch, { env }), env }
  }

  async function askAgent(adapter: AgentAdapter) {
    const methods = await withAgentConnection(
      await agentProgram(adapter, null),
      AbortSignal.timeout(askTimeoutMs),
      (_, { authMethods }) => readAdvertisedMethods(authMethods),
    )
    signIns.rememberAdvertisedMethods(adapter.id, methods)
    return methods
  }

  const advertisedBy = (adapter: AgentAdapter) =>
    signIns.advertisedMethods(adapter.id) ??
    (adapter.getStrategy?.() === 'terminal' && !adapter.setStrategy
      ? []
      : asking.getOrInsertComputed(adapter.id, () => askAgent(adapter).finally(() => asking.delete(adapter.id))))

  function describe(adapter: AgentAdapter, advertised: readonly AdvertisedAuthMethod[]) {
    const methods = advertised.map((method) => {
      const own = ownCommandOf(method)
      return own && !method.type ? { ...method, type: 'terminal', args: own.args } : method
    })
    return prepareAuthMethods(methods, adapter).map((method) => {
      const specs = adapter.signInSpecs ?? {}
      // The program runs unseen, so the page shows what it says.
      const flow = Object.hasOwn(specs, method.id) && { flow: specs[method.id]!.kind }
      const editable = method.type === 'env_var' && adapter.signInForm && { editable: true }
      return { ...flow, ...editable, ...method }
    })
  }

  return {
    agentProgram,
    async list(adapter) {
      try {
        return describe(adapter, await advertisedBy(adapter))
      } catch (err) {
        if (err instanceof AgentNotInstalledError) throw err
        // Some agents don't start at all while they are signed out.
        const known = describe(adapter, [])
        if (known.length > 0) return known
        throw new CodedError('auth_methods_failed', errorMessage(err), { cause: err })
      }
    },
    async signInProgram(adapter, given, accountId) {
      await Promise.all([programs.ready(), accounts.awaitReady(adapter.id, accountId)])
      const program = programs.resolve(adapter)
      if (!program) throw programNotFound(adapter)
      const method = (await adapter.prepareAuthMethod?.(given, program.path)) ?? given
      const { args = [] } = method
      const env = { ...(await signIns.launchEnvOf(adapter, accountId)), ...program.env, ...method.env }
      const advertised = signIns.advertisedMethods(adapter.id)?.find(({ id }) => id === method.id)
      const isAsAdvertised = JSON.stringify(advertised?.args ?? []) === JSON.stringify(args)
      // A bridge or an agent of the user's own means its arguments for the command that started it.
      if (advertised?.type === 'terminal' && isAsAdvertised && (adapter.bridge || adapter.checkInstalled)) {
        const agent = await agentProgram(adapter, accountId)
        return { command: agent.command, args: [...agent.args, ...args], env }
      }
      const own = adapter.checkInstalled && advertised && ownCommandOf(advertised)
      if (own) return { command: own.command, args: own.args, env: { ...env, ...own.env } }
      return { ...scriptStart(program.path, [...args, ...(adapter.homeArgs?.(env) ?? [])]), env }
    },
  }
}

/** The command that signs an agent in, in the older way in which agents name it. */
function ownCommandOf({ _meta: meta }: AdvertisedAuthMethod) {
  const { command: given, args, env } = recordOf(meta?.['terminal-auth']) ?? {}
  const command = textOf(given)
  if (!command) return undefined
  return {
    command,
    args: Array.isArray(args) ? args.filter(isText) : [],
    env: recordOf(env) as Environment | undefined,
  }
}
