import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optionalText } from '../checked.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'

/** The agents that sessions can be started with. */
export const createAgentProgramHandlers = ({ db, launching }: Pick<BackendServices, 'db' | 'launching'>) =>
  ({
    listAdapters: () => launching.installs.listAdapters(),
    checkAdapters: () => launching.installs.detectAdapters(),
    getAgentDefaults: checked([id, optionalText, optionalText], (adapterId, accountId, repoId) =>
      db.getAgentDefaults(adapterId, accountId ?? null, repoId ?? null),
    ),
  }) satisfies HandlerSet<'agent'>
