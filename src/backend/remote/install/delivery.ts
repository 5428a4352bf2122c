import { randomBytes } from 'node:crypto'
import { shellQuote } from '#common/text/shell-quote.ts'
import { explainExit, withDetails } from '../command-errors.ts'
import type { ShippedLayer } from '../connection-resolver.ts'
import type { RemoteExecutor } from '../remote-executor.ts'
import type { ServerLayer } from './layers/manifest.ts'
import { buildLayerPullScript, runRemoteLayerPull, type PulledLayer } from './layers/pull.ts'
import { uploadLayersByCopy } from './layers/upload.ts'
import { rootWord } from './server-layout.ts'
import type { OnProgress } from './staged-command.ts'

/** Packed layers in a folder of their own on a host, where an install finds them. */
export interface LayerDelivery {
  incomingDirName: string
  layers: readonly ShippedLayer[]
}

export interface DeliveryOptions {
  /** The folder of the server, below the home folder. */
  remoteDirName: string
  onProgress: OnProgress
  /** Removes what was brought when the connect was aborted: it must still run commands then. */
  cleanupExecutor?: RemoteExecutor
  upload?: (layers: readonly ServerLayer[], incomingDirName: string) => Promise<ShippedLayer[]>
}

/** The limits for a host that fetches layers itself. It shows every few seconds that it is still at it. */
const pullBudget = { stallMs: 45_000, ceilingMs: 20 * 60_000, label: 'Remote layer pull' }

export const createIncomingDirName = (): string =>
  `.incoming-${Date.now().toString(36)}${randomBytes(6).readUIntBE(0, 6).toString(36).slice(-6)}`

/** Uploads layers to a POSIX host. */
export const deliverLayers = (
  executor: RemoteExecutor,
  layers: readonly ServerLayer[],
  {
    remoteDirName,
    onProgress,
    cleanupExecutor = executor,
    upload = (some, name) => uploadLayersByCopy(executor, some, name, { remoteDirName, onProgress }),
  }: DeliveryOptions,
): Promise<LayerDelivery> =>
  bringLayers(executor, remoteDirName, cleanupExecutor, (incomingDirName) => upload(layers, incomingDirName))

/** Lets a POSIX host fetch layers from their store over its own network. */
export const pullLayers = (
  executor: RemoteExecutor,
  layers: readonly PulledLayer[],
  { remoteDirName, signal, onProgress }: { remoteDirName: string; signal: AbortSignal; onProgress: OnProgress },
): Promise<LayerDelivery> =>
  bringLayers(executor, remoteDirName, executor, async (incomingDirName) => {
    const script = buildLayerPullScript(`${rootWord(remoteDirName)}/${shellQuote(incomingDirName)}`, layers)
    const bytesTotal = layers.reduce((sum, { bytes }) => sum + bytes, 0)
    const sizes = await runRemoteLayerPull(executor, script, {
      ...pullBudget,
      signal,
      onProgress: (progress) => onProgress({ ...progress, bytesTotal }),
    })
    return layers.map(({ address: _, ...layer }) => ({ ...layer, bytes: sizes[layer.id] ?? layer.bytes }))
  })

/**
 * Makes a folder on the host and lets `bring` fill it with layers. When that fails, nothing of them stays on the host.
 */
async function bringLayers(
  executor: RemoteExecutor,
  remoteDirName: string,
  cleanupExecutor: RemoteExecutor,
  bring: (incomingDirName: string) => Promise<readonly ShippedLayer[]>,
): Promise<LayerDelivery> {
  const incomingDirName = createIncomingDirName()
  const folder = `${rootWord(remoteDirName)}/${shellQuote(incomingDirName)}`
  const made = await executor.execFile('sh', ['-c', `umask 077 && mkdir -p ${folder}`])
  if (made.exitCode !== 0) {
    const headline = `Failed to create the remote install staging dir (exit=${made.exitCode})`
    throw new Error(withDetails(headline, explainExit(made.exitCode, made.stderr.slice(-300))))
  }
  try {
    return { incomingDirName, layers: await bring(incomingDirName) }
  } catch (err) {
    await discardDelivery(cleanupExecutor, remoteDirName, incomingDirName)
    throw err
  }
}

export async function discardDelivery(
  executor: RemoteExecutor,
  remoteDirName: string,
  incomingDirName: string,
): Promise<void> {
  const folder = `${rootWord(remoteDirName)}/${shellQuote(incomingDirName)}`
  await executor.execFile('sh', ['-c', `rm -rf ${folder}`]).catch(() => {})
}
