import { finiteNumberOf, isRecord, recordOf, textOf } from '#common/json/read.ts'
import type { Rectangle } from '#platform/window.ts'

/** The machine whose back end a window shows; `configId` names a saved connection. */
export type WindowConnection = { kind: 'local' } | { kind: 'remote'; configId: string }

/** Where a window was, in a form that finds its display again. */
export interface Placement {
  version: 1
  /** Where the window was while it filled neither the display nor the screen. */
  bounds: Rectangle
  displayId: string
  displayBounds: Rectangle
  isMaximized: boolean
  isFullScreen: boolean
  displayLabel?: string
  displayScaleFactor?: number
}

/** What is remembered of a window. Its key stays the same over launches. */
export interface WindowRecord extends Placement {
  key: string
  route: string
  connection: WindowConnection
}

export const rootRoute = '#/'
export const localConnection: WindowConnection = { kind: 'local' }

export const minSize = { width: 480, height: 360 }

export const isRoute = (value: unknown): value is string => typeof value === 'string' && value.startsWith('#/')

/** A stored place; undefined when it cannot be trusted whole. */
export function readPlacement(value: unknown): Placement | undefined {
  const stored = recordOf(value)
  const [bounds, displayBounds] = [readRectangle(stored?.bounds), readRectangle(stored?.displayBounds)]
  if (!stored || stored.version !== 1 || !bounds || !displayBounds || typeof stored.displayId !== 'string')
    return undefined
  if (bounds.width < minSize.width || bounds.height < minSize.height) return undefined
  const [displayLabel, displayScaleFactor] = [textOf(stored.displayLabel), finiteNumberOf(stored.displayScaleFactor)]
  return {
    version: 1,
    bounds,
    displayId: stored.displayId,
    displayBounds,
    isMaximized: stored.isMaximized === true,
    isFullScreen: stored.isFullScreen === true,
    ...(displayLabel !== undefined && { displayLabel }),
    ...(displayScaleFactor !== undefined && { displayScaleFactor }),
  }
}

export function readWindowRecord(value: unknown): WindowRecord | undefined {
  const placement = readPlacement(value)
  const { key, route, connection } = recordOf(value) ?? {}
  const readConnection = readWindowConnection(connection)
  if (!placement || !textOf(key) || !isRoute(route) || !readConnection) return undefined
  return { ...placement, key: String(key), route, connection: readConnection }
}

function readWindowConnection(value: unknown): WindowConnection | undefined {
  if (!isRecord(value)) return undefined
  const configId = textOf(value.configId)
  if (value.kind === 'remote' && configId) return { kind: 'remote', configId }
  return value.kind === 'local' ? localConnection : undefined
}

function readRectangle(value: unknown): Rectangle | undefined {
  const stored = recordOf(value)
  const [x, y] = [finiteNumberOf(stored?.x), finiteNumberOf(stored?.y)]
  const [width, height] = [finiteNumberOf(stored?.width), finiteNumberOf(stored?.height)]
  if (x === undefined || y === undefined || width === undefined || height === undefined) return undefined
  return { x, y, width, height }
}

/** Overlay windows serve one purpose each, and are placed apart from the main windows. */
export const overlayKinds = ['settings', 'changes', 'file'] as const
export type OverlayKind = (typeof overlayKinds)[number]

/** The kind of overlay that a route belongs to; undefined for that of a main window. */
export function overlayKindOf(route: string): OverlayKind | undefined {
  const path = route.split('?', 1)[0]!
  if (path === '#/settings-window') return 'settings'
  if (path === '#/file-window') return 'file'
  return /^#\/changes\/[^/]+$/.test(path) ? 'changes' : undefined
}

export function placementOf({
  key: _key,
  route: _route,
  connection: _connection,
  ...placement
}: WindowRecord): Placement {
  return placement
}

/** What a window of a connection that is gone comes back as. */
export const asLocalRecord = (record: WindowRecord, route = rootRoute): WindowRecord => ({
  ...record,
  connection: localConnection,
  route,
})
