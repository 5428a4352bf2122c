import type { ConnectOptions, PreparedUpdate, ShippedLayer } from '../connection-resolver.ts'
import type { DaemonStamps, RemoteProbeResult } from '../install/probe.ts'

export type RemoteStartPlan =
  | {
      kind: 'install'
      /** What an update has brought already. Absent: the layers are still to be delivered. */
      prepared?: { incomingDirName: string; layers: readonly ShippedLayer[] }
      installOptions: { probeVersion?: string; replaceRunning?: true }
    }
  | { kind: 'spawn'; replaceRunning: boolean }
  | { kind: 'warm'; daemon: DaemonStamps }

/**
 * Whether the host has another build than this desktop. An older build counts, too: what a host has must fit the
 * desktop.
 */
export const isUpdateAvailable = (installed: string | undefined, expected: string): boolean => installed !== expected

/** Decides what to do on a host. A running server is left alone, whatever its build, unless it is to be replaced. */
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
  /** The layers that were brought; absent when the host had all of them already. */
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
