import type { PlatformKey } from '#common/remote/platform-key.ts'
import { remotePlatformKey } from '#common/remote/platform-key.ts'
import type { ConnectOptions } from '../connection-resolver.ts'
import { launchUntilAnnounce } from '../install/announce.ts'
import { deliverLayers, type LayerDelivery } from '../install/delivery.ts'
import { selectLayersToShip, summarizeSelection } from '../install/layers/select-layers.ts'
import { buildServerScript, type InstalledBuild } from '../install/posix/install-script.ts'
import type { DaemonStartOptions } from '../install/posix/running-server.ts'
import { runProbe, type RemoteProbeResult } from '../install/probe.ts'
import { remoteDaemonPaths } from '../install/server-layout.ts'
import type { RemoteServerBuildSource } from '../install/source/build-source.ts'
import type { OnProgress } from '../install/staged-command.ts'
import type { RemoteExecutor } from '../remote-executor.ts'
import { RemoteServerStoppedError } from './connect-errors.ts'
import { planRemoteStart } from './start-plan.ts'

/** What every way to a host installs and starts there. */
export interface ServerDelivery {
  source: RemoteServerBuildSource
  /** Of the data that this desktop's build can read. */
  schemaVersion: number
  /** Of the server, below the home folder. */
  remoteDirName: () => string
  start: DaemonStartOptions
}

export interface StepOptions {
  signal: AbortSignal
  onProgress: OnProgress
}

/** How to reach a server that answers on its host. */
export interface ServerAddress {
  port: number
  token: string
}

/** An install prints signs of life, and may wait for another one. */
const launchBudget = { stallMs: 90_000, ceilingMs: 30 * 60_000 }

/** Brings what the host lacks of this desktop's build. */
export async function deliverBuild(
  executor: RemoteExecutor,
  probe: RemoteProbeResult,
  { source, remoteDirName }: Pick<ServerDelivery, 'source' | 'remoteDirName'>,
  { signal, onProgress }: StepOptions,
  tag: string,
): Promise<LayerDelivery> {
  const platformKey: PlatformKey = remotePlatformKey(probe.os, probe.arch)
  const layers = await source.resolveLayers(platformKey, { signal, onProgress })
  const selection = selectLayersToShip(layers, probe.layerStamps)
  console.error(`[${tag}] layers: ${summarizeSelection(selection)}`)
  const there = await source.ensureLayersDownloaded(platformKey, selection.toShip, { signal, onProgress })
  return deliverLayers(executor, there, { remoteDirName: remoteDirName(), onProgress })
}

/** Sees to it that a server runs on a POSIX host, and answers where. */
export async function provideServer(
  executor: RemoteExecutor,
  delivery: ServerDelivery,
  host: string,
  { signal, onProgress, ...options }: StepOptions & ConnectOptions,
  tag: string,
): Promise<ServerAddress> {
  const { source, schemaVersion, remoteDirName, start } = delivery
  onProgress({ stage: 'probing' })
  const probe = await runProbe(executor, remoteDirName(), { signal, onProgress, ownOwner: options.updateLockOwner })
  if (options.respectDeliberateStop && probe.stoppedOnPurpose) throw new RemoteServerStoppedError(host)
  const version = source.availableBuildId()
  const plan = planRemoteStart(probe, version, options)
  if (plan.kind === 'warm') return plan.daemon

  let build: InstalledBuild | undefined
  if (plan.kind === 'install') {
    const isPrepared = plan.prepared !== undefined && options.prepared?.consume() === true
    const brought = isPrepared
      ? plan.prepared!
      : await deliverBuild(executor, probe, delivery, { signal, onProgress }, tag)
    // Packing may have made a newer build available.
    build = { ...brought, version: source.availableBuildId(), schemaVersion }
  }
  const replaceRunning = plan.kind === 'spawn' ? plan.replaceRunning : plan.installOptions.replaceRunning === true
  const layout = remoteDaemonPaths({ remoteRoot: remoteDirName() })
  const script = buildServerScript({ layout, ...(build && { build }), replaceRunning, start })
  const child = executor.spawn('sh', ['-c', script], { stdio: ['ignore', 'pipe', 'pipe'] })
  return launchUntilAnnounce(child, undefined, {
    ...launchBudget,
    label: build ? 'Remote install' : 'Remote start',
    promptHold: executor.promptHold,
    signal,
    onProgress,
  })
}
