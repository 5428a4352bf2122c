/*
 * Gives profiles access to the saved hosts: it finds a connection or a password that the session
 * has for its server, stops a server over WSL or SSH, and hands cleanups on.
 */
import { serverKey } from '#common/remote/connection-config.ts'
import { connectionKinds } from '#common/remote/connection-kinds.ts'
import { openHostAccess } from '#backend/remote/connect/host-access.ts'
import { WslCommandExecutor } from '#backend/remote/connect/wsl/wsl-executor.ts'
import { createPosixHost } from '#backend/remote/install/host-system.ts'
import type { HostServers } from '../../profiles/hosts/host-servers.ts'
import type { SavedHosts } from './saved-hosts.ts'

/** The servers of this computer's profiles on the saved hosts. */
export const createHostServers = (
  { saved, cleanup }: Pick<SavedHosts, 'saved' | 'cleanup'>,
  sessionPasswordOf: (id: string) => string | undefined,
): HostServers => ({
  findConnection: (connectionId) => saved.getSaved().find(({ id }) => id === connectionId),
  passwordOf(target) {
    // Passwords belong to connection ids, but several saved connections can lead to the same
    // server: the first one with a password answers. A target without a key matches nothing, or it
    // would match others without one.
    const key = serverKey(target)
    const known = key ? saved.getSaved().filter((config) => serverKey(config) === key) : []
    return known.map(({ id }) => sessionPasswordOf(id)).find(Boolean)
  },
  async stop(config, dirName, password) {
    if (connectionKinds[config.type].hostAccess === 'wsl') {
      return createPosixHost(new WslCommandExecutor(config.wslDistro!), dirName).stop({ endSessions: true })
    }
    const host = await openHostAccess(config, password ? { password } : {})
    try {
      await host.stopServer(dirName, { endSessions: true })
    } finally {
      // Runs even if stopping fails, so that the access doesn't stay open.
      await host.release()
    }
  },
  runCleanup: (...args) => cleanup.runCleanup(...args),
})
