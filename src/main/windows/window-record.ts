import { finiteNumberOf, isRecord, recordOf, textOf } from '#common/json/read.ts'
import type { Display, Rectangle } from '#platform/window.ts'

/** The machine whose back end a window shows; `configId` names a saved connection. */
export type WindowConnection = { kind: 'local' } | { kind: 'remote'; configId: string }

/** Where a window was, in a form that finds its display again. */
export interface Placement {
  version: 1
  /** As long as it filled neither the display nor the screen. */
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

const minSize = { width: 480, height: 360 }
const defaultSize = { width: 1280, height: 840 }

export const isRoute = (value: unknown): value is string => typeof value === 'string' && value.startsWith('#/')

/** Nothing for a record that cannot be trusted whole. */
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

/** Where a window opens that nothing is remembered of. */
export function centredOn({ workArea }: Display): Rectangle {
  const width = Math.min(defaultSize.width, workArea.width)
  const height = Math.min(defaultSize.height, workArea.height)
  const middle = (start: number, room: number, size: number) => start + Math.round((room - size) / 2)
  return {
    x: middle(workArea.x, workArea.width, width),
    y: middle(workArea.y, workArea.height, height),
    width,
    height,
  }
}

/** Where a remembered window opens now. Without its display it only keeps its size. */
export function placeRestoredWindow(saved: Placement, displays: readonly Display[]) {
  const display =
    displays.find(({ id }) => id === saved.displayId) ??
    displays.find(({ bounds }) => isSameRectangle(bounds, saved.displayBounds))
  if (!display) {
    const { width, height } = clampInto(saved.bounds, displays[0]!.workArea)
    return { bounds: { width, height }, isMaximized: false, isFullScreen: false }
  }
  return {
    bounds: clampInto(saved.bounds, display.workArea),
    isMaximized: saved.isMaximized && !saved.isFullScreen,
    isFullScreen: saved.isFullScreen,
  }
}

const isSameRectangle = (one: Rectangle, other: Rectangle) =>
  one.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height

function clampInto(bounds: Rectangle, area: Rectangle): Rectangle {
  const width = Math.min(bounds.width, area.width)
  const height = Math.min(bounds.height, area.height)
  return {
    x: Math.max(area.x, Math.min(bounds.x, area.x + area.width - width)),
    y: Math.max(area.y, Math.min(bounds.y, area.y + area.height - height)),
    width,
    height,
  }
}

/** The display that shows the middle of the window. */
export function findDisplay({ x, y, width, height }: Rectangle, displays: readonly Display[]): Display {
  const [left, top] = [x + width / 2, y + height / 2]
  const holding = displays.find(
    ({ bounds }) =>
      left >= bounds.x && left < bounds.x + bounds.width && top >= bounds.y && top < bounds.y + bounds.height,
  )
  return holding ?? displays[0]!
}
