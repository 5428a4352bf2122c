/*
 * Decides at launch which windows open at once and which remote ones wait for their connections.
 * Stored records, or one remote window to reopen when there are none, are split by sign-in and
 * then by kind. Local and waiting windows are created here, while remote records are announced to
 * `connections` and returned with the gate. A splash opens only when a remote window is all there
 * is to show.
 */
import type { Display } from '#platform/window.ts'
import type { WindowCreationOptions } from './first-load.ts'
import { defaultWindowRecord } from './placement.ts'
import type { RestoreSplash } from './restore-splash.ts'
import { asLocalRecord, type WindowRecord } from './window-record.ts'
import type { RestoreGate, WindowRegistry } from './window-registry.ts'

export interface SavedConnection {
  id: string
  name: string
}

/** What a launch needs of the connections to other machines. */
export interface LaunchConnections {
  savedConnections(): readonly SavedConnection[]
  /** Some connections need the person to be signed in on this computer first; their windows open with `waiting`. */
  splitByLocalSignIn(records: readonly WindowRecord[]): {
    connectable: readonly WindowRecord[]
    waiting: readonly WindowCreationOptions[]
  }
  beginHostRestore(configId: string): void
  setReopeningSplash(splash: RestoreSplash): void
  /** The connection that a development build opens in place of the remembered windows. */
  resolveDevRemote: ((saved: readonly SavedConnection[]) => SavedConnection | undefined) | null
}

export interface LaunchInputs {
  background: boolean
  restoreWindowsOnLaunch: boolean
  stored: readonly WindowRecord[]
  registry: WindowRegistry
  connections: LaunchConnections
  primaryDisplay: Display
  newKey: () => string
  /** The most recent comes last. */
  createWindows: (windows: readonly WindowCreationOptions[]) => void
  reopenLastWindow: () => void
  openRestoreSplash: (record: WindowRecord, configId: string, ephemeral: boolean) => RestoreSplash
}

/** Remote windows are the caller's to create, through the gate, once their connections are ready. */
export interface LaunchPlan {
  remotesToRestore: readonly WindowRecord[]
  restoreSplash: RestoreSplash | undefined
  devRemoteRecord: WindowRecord | undefined
  devRemoteConfig: SavedConnection | undefined
  restoreGate: RestoreGate
}

const configIdOf = ({ connection }: Pick<WindowRecord, 'connection'>) =>
  connection.kind === 'remote' ? connection.configId : undefined

export function planLaunchWindows(inputs: LaunchInputs): LaunchPlan {
  const { background, stored, registry, connections, newKey, primaryDisplay } = inputs
  const { resolveDevRemote } = connections
  const saved = connections.savedConnections()
  const isSaved = (configId: string | undefined) => saved.some(({ id }) => id === configId)
  const remoteRecord = (configId: string) =>
    defaultWindowRecord(newKey(), { kind: 'remote', configId }, registry.latestWindowState(), primaryDisplay)
  // Only the route is carried over: key and placement are new, and a missing or empty route leaves
  // the default one.
  const remoteReopenRecord = (configId: string, route: string | undefined) => ({
    ...remoteRecord(configId),
    ...(route && { route }),
  })

  if (resolveDevRemote) registry.holdRestoreSetForProcess(stored)
  const restores = !background && inputs.restoreWindowsOnLaunch && !resolveDevRemote
  // A record whose connection is no longer saved is turned into a local one rather than dropped,
  // so its window still opens.
  const candidates = (restores ? stored : []).map((record) =>
    record.connection.kind === 'local' || isSaved(configIdOf(record)) ? record : asLocalRecord(record),
  )
  const target = restores && candidates.length === 0 ? registry.targetToReopen() : undefined
  const reopenedId = target && configIdOf(target)
  // A local target, or one whose connection is gone, gives no record here; the launch then falls
  // through to `reopenLastWindow` below.
  const reopenRecord = reopenedId && isSaved(reopenedId) ? remoteReopenRecord(reopenedId, target.route) : undefined

  const records = reopenRecord ? [reopenRecord] : candidates
  const { connectable, waiting } = connections.splitByLocalSignIn(records)
  const remotes = connectable.filter(({ connection }) => connection.kind === 'remote')
  // With a development connection `restores` is false, so the gate opens on an empty list and the
  // development record is not in it.
  const restoreGate = registry.openRestoreGate(remotes)

  const devRemoteConfig = resolveDevRemote?.(saved)
  const devRemoteRecord = devRemoteConfig && remoteRecord(devRemoteConfig.id)
  const remotesToRestore = devRemoteRecord ? [devRemoteRecord] : remotes
  // The assertion holds because `remotes` was filtered by kind and the development record is built
  // as remote.
  for (const record of remotesToRestore) connections.beginHostRestore(configIdOf(record)!)

  let restoreSplash: RestoreSplash | undefined
  // In the background no window or splash opens, yet a development connection still begins its
  // restore above and is returned.
  if (!background) {
    const locals = connectable.filter(({ connection }) => connection.kind === 'local')
    const windows = [...waiting, ...locals.map((restoreFrom) => ({ restoreFrom }))]
    const [firstRemote] = remotesToRestore
    // Two local records and one remote create two windows and no splash; a single remote alone
    // gets the splash; no record at all reopens the last window.
    if (windows.length > 0) inputs.createWindows(windows)
    else if (!firstRemote) inputs.reopenLastWindow()
    else {
      restoreSplash = inputs.openRestoreSplash(firstRemote, configIdOf(firstRemote)!, firstRemote === devRemoteRecord)
      // Compared by identity, so this holds only if `splitByLocalSignIn` hands the record back as
      // the same object.
      if (firstRemote === reopenRecord) connections.setReopeningSplash(restoreSplash)
    }
  }
  return { remotesToRestore, restoreSplash, devRemoteRecord, devRemoteConfig, restoreGate }
}
