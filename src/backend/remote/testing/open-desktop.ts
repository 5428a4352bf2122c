/*
 * Wires an ssh resolver, its link registry and loopback forwards into one working set with fixed
 * settings, for connecting to hosts without a whole desktop around it. The forwards come first,
 * because the ssh factories retarget through them and the resolver uses them as well. What the
 * links learn about hosts goes into the caller's `hints` object, and the build on offer is read
 * from the caller's `offered` object. The caller has to call `dispose`, which closes the forwards.
 */
import { defaultServerDirName } from '#common/remote/server-files.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { SshResolver } from '../connect/ssh-resolver.ts'
import { createLoopbackForwards } from '../forward/loopback-forward.ts'
import type { ServerLayer } from '../install/layers/manifest.ts'
import type { RemoteServerBuildSource } from '../install/source/build-source.ts'
import { waitForRemoteHealth } from '../server-health.ts'
import type { ConnectionHints } from '../ssh/links/host-link.ts'
import { SshHostLinkRegistry } from '../ssh/links/host-links.ts'
import { createSshFactories } from '../ssh/links/ssh-factories.ts'

/** The build that the desktop offers now. */
export interface OfferedBuild {
  version: string
  layers: ServerLayer[]
}

interface DesktopOptions {
  hasMaster?: boolean
  /** The version of the data that the build can read. */
  schemaVersion?: number
  /** What earlier runs of the desktop know of hosts. */
  hints?: ConnectionHints
  /** The source of builds, in place of the one at hand. */
  source?: RemoteServerBuildSource
}

/**
 * Reads `offered` at the time of the call, so changing its version or layers offers a new build to
 * a desktop that is already open.
 */
const sourceOf = (offered: OfferedBuild): RemoteServerBuildSource => ({
  resolveLayers: async () => offered.layers,
  ensureLayersDownloaded: async (_key, layers) => [...layers],
  cdnLayerUrl: () => undefined,
  availableBuildId: () => offered.version,
  watchAvailableBuildId: () => () => {},
})

/** The parts of a desktop that connect to other machines. */
export function openDesktop(
  offered: OfferedBuild,
  { hasMaster = true, schemaVersion = 3, hints = {}, source = sourceOf(offered) }: DesktopOptions = {},
) {
  const { logger } = createRecordingLogger()
  const forwards = createLoopbackForwards({
    settings: {
      mode: () => 'host',
      serveDesktopPage: async (_path, _request, response) => void response.end(),
      desktopId: 'desk',
      onRecord() {},
      onSocketLost() {},
    },
    ports: { read: () => ({}), write: () => {} },
    bytes: null,
  })
  const factories = createSshFactories({
    waitForHealth: waitForRemoteHealth,
    canPrompt: async () => true,
    retargetForward: (...change) => forwards.retargetForward(...change),
    // Links read a copy, while `saveHints` writes into the caller's own object. Passing that
    // object to a second `openDesktop` hands on what the first one learned.
    readHints: () => ({ ...hints }),
    saveHints: (_hostKey, found) => void Object.assign(hints, found),
  })
  const resolver = new SshResolver({
    links: new SshHostLinkRegistry({ ...factories, hasMaster: () => hasMaster }),
    forwards,
    source,
    schemaVersion,
    remoteDirName: () => defaultServerDirName,
    forwardKey: ({ id }) => id,
    start: {},
    log: logger,
  })
  return { resolver, forwards, dispose: () => forwards.dispose() }
}
