import { LostKeyError } from '#common/server/lost-key-error.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { builtInRemoteProviders, matchRemoteProvider } from '#backend/git/providers/remotes/provider-matchers.ts'
import { parseRemotes } from '#backend/git/providers/remotes/remotes.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { providerIdOf, publicDomainOf, type IntegrationId } from '#common/providers/integration-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import type { StandIn } from '#test/kit/hosts/stand-in.ts'
import type { InvalidationRequest } from '../connections/catalogue.ts'
import type { AccountCloud } from '../connections/owner-context.ts'
import { createProviderConnections } from '../provider-connections.ts'

/**
 * Builds one line in the form that `git remote -v` prints, so that the real parser does the work.
 */
export const toRemotes = (url: string) =>
  parseRemotes(`origin\t${url} (fetch)\n`, '/repo', matchRemoteProvider.bind(null, builtInRemoteProviders), 'origin')

/**
 * Applying it twice gives back the input, so it serves for both directions.
 */
const flip = (bytes: Uint8Array) => Buffer.from(bytes.map((byte) => byte ^ 0x55))

/** Starts the real connections on a file database, with stand-ins for the hosts. */
export async function startConnected(
  standIns: StandIn[],
  { timeoutMs, cloud, openRemotes = [] }: { timeoutMs?: number; openRemotes?: string[]; cloud?: AccountCloud } = {},
) {
  const hosts = await startHosts(standIns, { timeoutMs })
  const folder = temporaryFolder()
  const db = openAppDatabase(`${folder.path}/app.db`)
  const { logger, lines } = createRecordingLogger()
  // Shared by all builds and read on each call, so a test can change it at any time, also across a
  // restart.
  const keyring = { isLocked: false, key: 0 }
  const announced: ProviderSummary[][] = []
  const invalidations: InvalidationRequest[] = []
  const build = () =>
    createProviderConnections({
      db,
      logger,
      cloud,
      http: hosts.http,
      secrets: {
        // The first byte records the key. A text sealed with key 0 fails with `LostKeyError` once
        // the key is 1, whereas a locked keyring throws a plain error before the key is compared.
        // The key must fit in a byte, or nothing could be opened again.
        encrypt: (text) => Buffer.concat([Buffer.of(keyring.key), flip(Buffer.from(text))]),
        decrypt(sealed) {
          if (keyring.isLocked) throw new Error('The keyring is locked')
          if (sealed[0] !== keyring.key) throw new LostKeyError('another key')
          return String(flip(sealed.subarray(1)))
        },
      },
      // The array is read on each call, so addresses pushed to `openRemotes` later are seen.
      // Assigning a new array to the world has no effect here.
      getOpenRemotes: async () => openRemotes.flatMap(toRemotes),
      guardEpoch: () => () => {},
      invalidateProviderList: (request) => invalidations.push(request),
      announce: (providers) => void announced.push(providers),
    })

  const world = {
    ...build(),
    hosts,
    db,
    lines,
    keyring,
    openRemotes,
    announced,
    invalidations,
    /**
     * Adds a connection and answers its id. The address is that of the installation, the Jira site or the Azure
     * organization.
     */
    async connect(id: IntegrationId, pat: string, address = publicDomainOf(id)): Promise<string> {
      const result = await world.tokens.registerSelfHosted({
        providerId: providerIdOf(id),
        domain: address,
        pat,
        expectedAccountId: 'local',
      })
      if (!result.ok) throw new Error(`Could not connect ${id}: ${result.reason}`)
      return result.connectionId
    },
    /** Restarts the connections, so that only what is in the database is left. */
    restart(): void {
      world.service.dispose()
      // The new parts are put into the same object, so references to the world stay good. Parts
      // that a test took out of it before, such as `tokens`, still belong to the disposed
      // connections.
      Object.assign(world, build())
    },
    async [Symbol.asyncDispose]() {
      // The service stops first, as it uses the hosts and the database. The database is closed
      // before its folder is removed.
      world.service.dispose()
      await hosts[Symbol.asyncDispose]()
      db.close()
      folder.remove()
    },
  }
  return world
}
