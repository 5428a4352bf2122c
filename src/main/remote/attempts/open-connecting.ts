/*
 * Builds the SSH and WSL resolvers of this desktop together with what they share: one source of
 * server builds, one set of loopback forwards and one way to start servers. Settings, hints and
 * prompts come in through the options and are mostly read when needed, not when this is called.
 * The link registry reports changed forwards back to the same forwards that the resolvers use, so
 * these have to be created first.
 */
import { serverKey } from '#common/remote/connection-config.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { readMakerServices } from '#backend/foundation/maker-services.ts'
import { SshResolver } from '#backend/remote/connect/ssh-resolver.ts'
import { WslResolver } from '#backend/remote/connect/wsl/wsl-resolver.ts'
import { trackForwardBytes } from '#backend/remote/forward/forward-bytes.ts'
import { storedForwardPorts } from '#backend/remote/forward/forward-ports.ts'
import { createLoopbackForwards } from '#backend/remote/forward/loopback-forward.ts'
import type { DaemonStartOptions } from '#backend/remote/install/posix/running-server.ts'
import { createRemoteServerBuildSource, layersFolderOf } from '#backend/remote/install/source/build-source.ts'
import { createLayerPacker } from '#backend/remote/install/source/pack-in-checkout.ts'
import { createReleasePacker } from '#backend/remote/install/source/release-layers.ts'
import { waitForRemoteHealth } from '#backend/remote/server-health.ts'
import { SshHostLinkRegistry } from '#backend/remote/ssh/links/host-links.ts'
import { createSshFactories, type SshFactoryPorts } from '#backend/remote/ssh/links/ssh-factories.ts'
import { serveStaticUi } from '#backend/server/http/static-ui.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { schemaVersion } from '#backend/storage/migrations/index.ts'
import { downloadFile } from '#platform/updater/download.ts'
import type { Release } from '#platform/updater/release.ts'
import { isPerfCategoryOn } from '../../start/start-marks.ts'
import { buildFolder, pagesFolder, readBuildId } from '#server/built-files.ts'

export interface ConnectingOptions extends Pick<SshFactoryPorts, 'canPrompt' | 'readHints' | 'saveHints'> {
  /** See `WindowProxySettings`. */
  onSocketLost: () => void
  db: Pick<AppDatabase, 'getSettingParsed' | 'setSetting'>
  logger: ScopedLogger
  dataDir: string
  version: string
  channel: string
  /**
   * Null when the app runs from a checkout. That decides `isPackaged`, and whether layers come
   * from the release or are packed from the sources.
   */
  release: Release | null
  /** The folder of the sources, or of the release. */
  appPath: string
  /** The id of this installation and profile. */
  desktopId: string
  /** The folder of this profile's servers, below the home folders of hosts. */
  remoteDirName: string
  start: DaemonStartOptions
}

const alwaysDesktopUiKey = 'remote.alwaysDesktopUi'

/** The ways from this desktop to other machines, and what they share. */
export function openConnecting(options: ConnectingOptions) {
  const { db, logger, dataDir, version, channel, release, appPath, desktopId, remoteDirName, start } = options
  const log = logger.child('remote')
  const forwards = createLoopbackForwards({
    settings: {
      // Read from the settings on each call, so a change counts without opening everything again.
      // Only a stored false gives 'host'; a setting that is missing gives 'desktop'.
      mode: () => (db.getSettingParsed(alwaysDesktopUiKey) === false ? 'host' : 'desktop'),
      // Without the mark of a build: the server's own would seem to have changed.
      serveDesktopPage: (path, request, response) => serveStaticUi(pagesFolder, path, request, response),
      desktopId,
      // Looks the callback up when a socket is lost, so one that is put into `options` later is
      // used too.
      onSocketLost: () => options.onSocketLost(),
      onRecord: (record) => log.info('a window gets its page', { ...record }),
    },
    ports: storedForwardPorts(db),
    // A line a second for each connection that is in use.
    bytes: isPerfCategoryOn('forwards') ? trackForwardBytes(log.child('forward')) : null,
  })
  // The build source and `layersFolderOf` both start from these, so the release packer's folder
  // fits the source's places.
  const places = { appPath, isPackaged: release !== null, userDataPath: dataDir }
  const source = createRemoteServerBuildSource({
    ...places,
    r2PublicUrl: readMakerServices(process.env).hostLayers,
    channel,
    appVersion: version,
    buildId: readBuildId(),
    logger: log,
    // The global `fetch` comes last and so wins over one that the request may bring.
    download: (address, path, request) => downloadFile(address, path, { ...request, fetch }),
    packLayers: release
      ? createReleasePacker({ appPath, folder: layersFolderOf(places), version })
      : createLayerPacker({ checkout: appPath, build: buildFolder }),
  })
  // Spread into both resolvers, which thereby share the same source and forwards and not copies of
  // them.
  const delivery = { source, schemaVersion, remoteDirName: () => remoteDirName, start, forwards }
  // The folder is part of the key, so two profiles on one server do not share a forward: key 'a'
  // with folder 'b' gives 'a|b'. A config without a server key gives just '|b'.
  const forwardKey = (config: Parameters<typeof serverKey>[0]) => `${serverKey(config) ?? ''}|${remoteDirName}`
  // `joinLive` below asks this same registry, which is how it can find links that the SSH resolver
  // has opened.
  const links = new SshHostLinkRegistry(
    createSshFactories({
      waitForHealth: waitForRemoteHealth,
      canPrompt: () => options.canPrompt(),
      // Moves a forward within the set that the resolvers use, so windows behind it follow the
      // link.
      retargetForward: (...change) => forwards.retargetForward(...change),
      readHints: (hostKey) => options.readHints(hostKey),
      saveHints: (hostKey, hints) => options.saveHints(hostKey, hints),
    }),
  )
  return {
    source,
    resolvers: {
      ssh: new SshResolver({ ...delivery, links, forwardKey, log }),
      wsl: new WslResolver({ ...delivery, forwardKey }),
    },
    /** A connection that leads to an SSH host already, for as long as somebody holds it. */
    joinLive: (...host: Parameters<SshHostLinkRegistry['joinLive']>) => links.joinLive(...host),
    dispose: () => forwards.dispose(),
  }
}
