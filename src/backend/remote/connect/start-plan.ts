import type { ConnectOptions, PreparedUpdate, ShippedLayer } from '../connection-resolver.ts'
import type { DaemonStamps, RemoteProbeResult } from '../install/probe.ts'

export type RemoteStartPlan =
  | {
      kind: 'install'
      /** Absent: the layers are still to be delivered. */
      prepared?: { incomingDirName: string; layers: readonly ShippedLayer[] }
      installOptions: { probeVersion?: string; replaceRunning?: true }
    }
  | { kind: 'spawn'; replaceRunning: boolean }
  | { kind: 'warm'; daemon: DaemonStamps }

/** Another build counts as an update, also an older one: what a host has must fit the desktop. */
export const isUpdateAvailable = (installed: string | undefined, expected: string): boolean => installed !== expected

/** What to do on a host. A server that works is left alone, whatever its build, unless it is to be replaced. */
export function planRemoteStart(
  { daemon, daemonBooting, installedVersion }: RemoteProbeResult,
  expectedVersion: string,
  { prepared, replaceRunning }: Pick<ConnectOptions, 'prepared' | 'replaceRunning'>,
): RemoteStartPlan {
  const isUsable = prepared !== undefined && !prepared.spent
  const replaces = replaceRunning === true && (prepared === undefined || isUsable)
  const replace = replaces ? ({ replaceRunning: true } as const) : {}
  if (isUsable && prepared.needsInstall) {
    const { incomingDirName, layerFiles, probeVersion } = prepared
    return {
      kind: 'install',
      prepared: { incomingDirName, layers: [...layerFiles] },
      installOptions: { probeVersion, ...replace },
    }
  }
  const hasServer = daemon !== undefined || daemonBooting
  if ((!hasServer || replaces) && isUpdateAvailable(installedVersion, expectedVersion))
    return { kind: 'install', installOptions: replaces ? { probeVersion: installedVersion ?? '', ...replace } : {} }
  if (replaces) return { kind: 'spawn', replaceRunning: true }
  return daemon ? { kind: 'warm', daemon } : { kind: 'spawn', replaceRunning: false }
}

interface PreparedParts {
  probeVersion: string
  /** Absent when the host has all there is. */
  delivery: { incomingDirName: string; layers: readonly ShippedLayer[] } | undefined
  removeFolder: (incomingDirName: string) => Promise<void>
  release: () => Promise<void>
}

export function createPreparedUpdate({ probeVersion, delivery, removeFolder, release }: PreparedParts): PreparedUpdate {
  let isConsumed = false
  let discarding: Promise<void> | undefined
  async function discard() {
    if (delivery && !isConsumed) await removeFolder(delivery.incomingDirName).catch(() => {})
    await release().catch(() => {})
  }
  return {
    needsInstall: delivery !== undefined,
    probeVersion,
    incomingDirName: delivery?.incomingDirName ?? '',
    layerFiles: delivery?.layers ?? [],
    get spent() {
      return isConsumed || discarding !== undefined
    },
    consume() {
      if (isConsumed || discarding) return false
      isConsumed = true
      return true
    },
    discard: () => (discarding ??= discard()),
  }
}
