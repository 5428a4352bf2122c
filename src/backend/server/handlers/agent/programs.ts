import type { BackendServices } from '#backend/server/services.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { readOptionalText, requireText } from '#backend/server/handlers/request-checks.ts'

/** The agents that sessions can be started with. */
export const createAgentProgramHandlers = ({ db, launching }: Pick<BackendServices, 'db' | 'launching'>) =>
  ({
    listAdapters: () => launching.installs.listAdapters(),
    checkAdapters: () => launching.installs.detectAdapters(),
    getAgentDefaults: (adapterId, accountId, repoId) =>
      db.getAgentDefaults(
        requireText(adapterId, 'adapterId'),
        readOptionalText(accountId) ?? null,
        readOptionalText(repoId) ?? null,
      ),
  }) satisfies HandlerSet<'agent'>
