/*
 * Builds the sign-in services of the launch code and wires them to each other. Authentications run
 * their programs in the ordinary terminal host, while flows get a hidden one and reach pages only
 * through the event bus. Both have the methods service work out which program to run, so an
 * account's environment is put together in one place.
 */
import { requireAdapter, type AgentAdapterId } from '#backend/agents/adapters/agent-adapter.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AgentLaunching } from '../agent-launching.ts'
import { createAuthTerminalHost, createHiddenAuthTerminalHost, type SignInTerminals } from './auth-terminals.ts'
import { createAuthentications } from './authentications.ts'
import { createSignInFlows } from './sign-in-flows.ts'
import { createSignInMethods } from './sign-in-methods.ts'

/** Joins everything that runs a program to sign an agent in. Those programs end with the back end. */
export function createSignInPrograms({
  launching,
  events,
  terminals,
  logger,
}: {
  launching: Pick<AgentLaunching, 'getAdapterMap' | 'accounts' | 'authEnv' | 'launchCommands' | 'programs' | 'signIns'>
  events: BackendEventEmitter
  terminals: SignInTerminals
  logger: ScopedLogger
}) {
  const { getAdapterMap, signIns } = launching
  const methods = createSignInMethods(launching)
  const authTerminals = createAuthTerminalHost(terminals, logger)
  const authentications = createAuthentications({ launching, methods, terminals: authTerminals })
  const flows = createSignInFlows({
    getAdapterMap,
    terminal: createHiddenAuthTerminalHost(terminals),
    resolveSpawn(adapterId, id, accountId) {
      const adapter = requireAdapter(getAdapterMap(), adapterId)
      // The id must be one of the agent's `signInSpecs`. The spec is dressed up as a terminal
      // method with the id as its name, so that `signInProgram` can treat both kinds alike.
      const { args, env } = adapter.signInSpecs![id]!
      return methods.signInProgram(adapter, { id, name: id, type: 'terminal', args: [...args], env }, accountId)
    },
    emitUrl: (address) => events.emit('adapter-sign-in-url', address),
    emitComplete: (outcome) => events.emit('adapter-sign-in-complete', outcome),
    revalidate: (adapterId, accountId) => signIns.revalidateAdapterLogin(adapterId, accountId),
    reportError: (err, adapterId, methodId) => logger.error('sign-in flow failed', { adapterId, methodId, err }),
  })
  // Both cancellations start at once, and the promise that is handed back covers them both.
  signIns.onShutdown(() => Promise.all([flows.cancelAll(), authentications.cancelAll()]))

  return {
    methods,
    authTerminals,
    authentications,
    flows,
    // An account may have a flow and an authentication under way at the same time, so both
    // services are asked.
    cancelForAccount: async (adapterId: AgentAdapterId, accountId: string | null) => {
      await Promise.all([flows, authentications].map((running) => running.cancelForAccount(adapterId, accountId)))
    },
  }
}
