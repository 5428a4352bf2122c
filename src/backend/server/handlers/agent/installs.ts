/*
 * Connects requests about agent programs to the functions that list, validate, install and upgrade
 * them. Listing binaries first finds the adapter in the current map and reads its configured path
 * from the database, so both reflect the moment of the request.
 */
import { requireAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { readAgentSettings } from '#backend/agents/launch/agent-settings.ts'
import { listAdapterBinaries, validateBinaryPath } from '#backend/agents/launch/install/adapter-binaries.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

/** Requests for choosing, installing and updating the programs of agents. */
export const createInstallHandlers = ({ db, launching }: Pick<BackendServices, 'db' | 'launching'>) => {
  // The map is fetched through its getter on each listing, not once here. The install methods are
  // handed over without their object, so they must not rely on `this`.
  const { installs, programs, getAdapterMap } = launching
  return {
    listAdapterBinaries: checked([id], (adapterId) =>
      listAdapterBinaries(
        requireAdapter(getAdapterMap(), adapterId),
        readAgentSettings(db, adapterId).binaryPath,
        launching,
      ),
    ),
    validateBinaryPath: checked([id], (path) => validateBinaryPath(path, programs)),
    installAdapter: checked([id, id], installs.installAdapter),
    upgradeAdapter: checked([id], installs.upgradeAdapter),
    cancelAdapterMutation: checked([id], installs.cancelAdapterMutation),
    listAdapterUpdates: () => installs.listAdapterUpdates(),
    dismissAdapterUpdateNotice: () => installs.dismissAdapterUpdateNotice(),
  } satisfies HandlerSet<'agent'>
}
