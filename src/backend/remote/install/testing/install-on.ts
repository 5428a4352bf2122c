/*
 * Installs and starts a server on a host in one call, with defaults for whatever a caller leaves
 * out. A probe of the default server folder yields the stamps of the layers already there, the
 * selection compares them with the build, and only the chosen layers are delivered. One shell
 * script then starts the server, and the call resolves with its announcement.
 */
import { defaultServerDirName } from '#common/remote/server-files.ts'
import type { RemoteExecutor } from '#backend/remote/remote-executor.ts'
import { launchUntilAnnounce, type ServerAnnounce } from '../announce.ts'
import { deliverLayers } from '../delivery.ts'
import type { ServerLayer } from '../layers/manifest.ts'
import { selectLayersToShip } from '../layers/select-layers.ts'
import { buildServerScript } from '../posix/install-script.ts'
import { runProbe } from '../probe.ts'
import { remoteDaemonPaths } from '../server-layout.ts'

export interface InstallOptions {
  version?: string
  schemaVersion?: number
  replaceRunning?: boolean
}

/** Brings the layers of the build that the host lacks, and starts the server. */
export async function installOn(
  executor: RemoteExecutor,
  layers: readonly ServerLayer[],
  { version = 'first', schemaVersion = 3, replaceRunning = false }: InstallOptions = {},
): Promise<ServerAnnounce & { shipped: string[] }> {
  const { layerStamps } = await runProbe(executor, defaultServerDirName)
  const { toShip } = selectLayersToShip(layers, layerStamps)
  const onProgress = () => {}
  const delivery = await deliverLayers(executor, toShip, { remoteDirName: defaultServerDirName, onProgress })
  const script = buildServerScript({
    layout: remoteDaemonPaths(),
    build: { ...delivery, version, schemaVersion },
    replaceRunning,
    start: {},
  })
  // The script travels as an argument, so the shell needs no standard input.
  const child = executor.spawn('sh', ['-c', script], { stdio: ['ignore', 'pipe', 'pipe'] })
  const announce = await launchUntilAnnounce(child, undefined, { stallMs: 60_000 })
  // The ids show which layers this call sent.
  return { ...announce, shipped: toShip.map(({ id }) => id) }
}
