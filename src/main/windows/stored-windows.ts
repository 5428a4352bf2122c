/*
 * Turns the settings that an earlier run left into what this launch restores, and shapes the value
 * stored for a closed window. A list of version 1 decides the outcome; without one, the single
 * placement under `windowKeys.single` becomes a list of one local window at the root route.
 * Overlay placements are gathered in both cases. Nothing here writes to the database.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import {
  isRoute,
  localConnection,
  overlayKindOf,
  overlayKinds,
  placementOf,
  readPlacement,
  readWindowRecord,
  rootRoute,
  type OverlayKind,
  type Placement,
  type WindowConnection,
  type WindowRecord,
} from './window-record.ts'

export const windowKeys = {
  open: 'window.openWindows',
  last: 'window.lastState',
  /** The one window of earlier versions. */
  single: 'window.state',
  overlay: (kind: OverlayKind) => `window.overlay.${kind}`,
}

/** What the last window showed. */
export interface ReopenTarget {
  connection: WindowConnection
  route: string | undefined
}

export interface RestoredWindows {
  source: 'new' | 'legacy'
  /** The most recent window comes last. */
  set: { version: 1; windows: WindowRecord[] }
}

export interface StoredWindows {
  restored: RestoredWindows | undefined
  /** Where the main window was that was used last. */
  latest: Placement | undefined
  target: ReopenTarget | undefined
  overlays: Map<OverlayKind, Placement>
}

export function readStoredWindows(db: Pick<AppDatabase, 'getSettingParsed'>, newKey: () => string): StoredWindows {
  const { version, windows: listed } = recordOf(db.getSettingParsed(windowKeys.open)) ?? {}
  // Drops unreadable entries one by one: of three with one broken, two remain. An empty list stays
  // `[]`, which still counts as the new form and keeps the legacy setting out of play.
  const windows =
    version === 1 && Array.isArray(listed) ? listed.flatMap((each) => readWindowRecord(each) ?? []) : undefined
  const lastOf = (kind: OverlayKind | undefined) => {
    // Searches from the end because the most recent window comes last. With `undefined` as the
    // kind it finds main windows, whose routes have no overlay kind.
    const record = windows?.findLast(({ route }) => overlayKindOf(route) === kind)
    return record && placementOf(record)
  }

  const overlays = new Map<OverlayKind, Placement>()
  for (const kind of overlayKinds) {
    const open = lastOf(kind)
    // The place stored for the kind wins. A listed window only fills in for it, and then lends its
    // bounds but not its maximized or full screen state.
    const placement =
      readPlacement(db.getSettingParsed(windowKeys.overlay(kind))) ??
      (open && { ...open, isMaximized: false, isFullScreen: false })
    if (placement) overlays.set(kind, placement)
  }

  if (windows) {
    const lastState = db.getSettingParsed(windowKeys.last)
    return {
      restored: { source: 'new', set: { version: 1, windows } },
      latest: lastOf(undefined) ?? readPlacement(lastState),
      target: windows.length === 0 ? readReopenTarget(lastState) : undefined,
      overlays,
    }
  }
  const latest = readPlacement(db.getSettingParsed(windowKeys.single))
  const record = latest && { ...latest, key: newKey(), route: rootRoute, connection: localConnection }
  const restored = record && ({ source: 'legacy', set: { version: 1, windows: [record] } } satisfies RestoredWindows)
  return { restored, latest, target: undefined, overlays }
}

function readReopenTarget(lastState: unknown): ReopenTarget | undefined {
  const { remote, route } = recordOf(lastState) ?? {}
  const bound = recordOf(remote)
  const configId = textOf(bound?.configId)
  // A remote machine is kept even when its route is unusable, with the route left undefined; a
  // local target without a valid route is no target at all.
  if (configId) {
    return { connection: { kind: 'remote', configId }, route: isRoute(bound?.route) ? bound.route : undefined }
  }
  return isRoute(route) ? { connection: localConnection, route } : undefined
}

export function toLastState(record: WindowRecord) {
  const { connection, route } = record
  // Mirrors `readReopenTarget`: a remote route is nested under `remote`, a local one stands at the
  // top level.
  const shown = connection.kind === 'remote' ? { remote: { configId: connection.configId, route } } : { route }
  return { ...placementOf(record), ...shown }
}
