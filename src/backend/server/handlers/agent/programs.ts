import type { BackendServices } from '#backend/server/services.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'

/** The agents that sessions can be started with. */
export const createAgentProgramHandlers = ({ launching }: Pick<BackendServices, 'launching'>) =>
  ({
    listAdapters: () => launching.installs.listAdapters(),
    checkAdapters: () => launching.installs.detectAdapters(),
  }) satisfies HandlerSet<'agent'>
