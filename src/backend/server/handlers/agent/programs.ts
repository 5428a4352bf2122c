import type { BackendServices } from '#backend/server/services.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'

/** Requests about the agents with which sessions can be started. */
export const createAgentProgramHandlers = ({ launching }: Pick<BackendServices, 'launching'>) =>
  ({
    listAdapters: () => launching.installs.listAdapters(),
    checkAdapters: () => launching.installs.detectAdapters(),
  }) satisfies HandlerSet<'agent'>
