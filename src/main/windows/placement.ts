/*
 * Works out window bounds from saved placements and the displays present, without touching any
 * window. A saved display is matched first; the size is then fitted to a work area and the
 * position clamped into it, so that a window stays reachable after displays change. New windows
 * also step aside from those already open. `placementOn` produces the display facts that
 * `matchSavedDisplay` later compares, so the two must change together.
 */
import type { Display, Rectangle } from '#platform/window.ts'
import {
  minSize,
  rootRoute,
  type OverlayKind,
  type Placement,
  type WindowConnection,
  type WindowRecord,
} from './window-record.ts'

type Size = Pick<Rectangle, 'width' | 'height'>
export type PlacedKind = OverlayKind | 'main' | 'launcher'

/** Where a window opens. */
export interface WindowPlace {
  /** The window's size and place. Without a position it is centred. */
  bounds: Size & Partial<Rectangle>
  fullscreen: boolean
  maximize: boolean
  /** The display that it was saved on is there. */
  matched: boolean
  displayId: string
}

export const defaultSizes: Record<PlacedKind, Size> = {
  main: { width: 1280, height: 840 },
  settings: { width: 860, height: 720 },
  changes: { width: 1200, height: 800 },
  file: { width: 900, height: 760 },
  launcher: { width: 720, height: 420 },
}
const maxSettingsWidth = 878
/** A new window leaves some of the desktop in sight. */
const workAreaShare = 0.92
const cascadeStep = 28
const maxCascades = 12
/** Fractional scales round a display's size differently from launch to launch. */
const tolerance = 2

const isNear = (one: number, other: number) => Math.abs(one - other) <= tolerance
const isSameSize = (one: Size, other: Size) => isNear(one.width, other.width) && isNear(one.height, other.height)
const isSamePlace = (one: Rectangle, other: Rectangle) =>
  isSameSize(one, other) && isNear(one.x, other.x) && isNear(one.y, other.y)

/** Ids of displays change with cables and drivers, so a display is also known by its label, place or looks. */
export function matchSavedDisplay(
  saved: Placement | undefined,
  displays: readonly Display[],
  primary: Display,
): { display: Display; matched: boolean } {
  if (!saved) return { display: primary, matched: false }
  const { displayId, displayLabel, displayBounds, displayScaleFactor } = saved
  // Label, place and looks count only for displays of nearly the saved size: a saved width of 1707
  // accepts 1709 but not 1710.
  const sized = displays.filter(({ bounds }) => isSameSize(bounds, displayBounds))
  const alike = sized.filter(({ scaleFactor }) => scaleFactor === displayScaleFactor)
  // The surest sign comes first, and an equal id wins whatever the size. Looks alone decide only
  // when exactly one display fits, since two identical monitors can't be told apart that way.
  const display =
    displays.find(({ id }) => id === displayId) ??
    sized.find(({ label }) => displayLabel !== undefined && label === displayLabel) ??
    sized.find(({ bounds }) => isSamePlace(bounds, displayBounds)) ??
    (alike.length === 1 ? alike[0] : undefined)
  return { display: display ?? primary, matched: display !== undefined }
}

/** Where a remembered window opens. Without its display it keeps only its size. */
export function placeRestoredWindow(
  saved: Placement | undefined,
  displays: readonly Display[],
  primary: Display,
  size: Size,
): WindowPlace {
  const { display, matched } = matchSavedDisplay(saved, displays, primary)
  if (!saved || !matched) {
    // No position is returned, because the saved one belongs to a display that isn't there.
    const bounds = fitSize(saved?.bounds ?? size, display.workArea)
    return { bounds, fullscreen: false, maximize: false, matched, displayId: display.id }
  }
  return {
    bounds: clampInto(saved.bounds, display.workArea),
    fullscreen: saved.isFullScreen,
    maximize: saved.isMaximized && !saved.isFullScreen,
    matched,
    displayId: display.id,
  }
}

export interface NewWindowFacts {
  /** Where the last window of this kind was. */
  remembered: Placement | undefined
  displays: readonly Display[]
  primary: Display
  /** The windows that are open. */
  occupied: readonly Pick<Rectangle, 'x' | 'y'>[]
  openerDisplay: Display | undefined
  kind: PlacedKind
  zoom: number
}

export function placeNewWindow(facts: NewWindowFacts): WindowPlace {
  const { remembered, displays, primary, occupied, openerDisplay, kind } = facts
  const last = matchSavedDisplay(remembered, displays, primary)
  // The opener's display wins over the remembered one, so a window appears where the person is
  // working.
  const { id: displayId, workArea } = openerDisplay ?? last.display
  const zoom = kind === 'settings' ? facts.zoom : 1
  const maxWidth = kind === 'settings' ? Math.round(maxSettingsWidth * zoom) : Infinity

  // The work area share limits default sizes only; a remembered size is taken as it is. Settings
  // at zoom 1.5 want 1290, but a work area 1366 wide allows 1257.
  const wanted = remembered?.bounds ?? {
    width: Math.min(Math.round(defaultSizes[kind].width * zoom), Math.round(workArea.width * workAreaShare)),
    height: Math.min(defaultSizes[kind].height, Math.round(workArea.height * workAreaShare)),
  }
  // The minimum is applied before the work area's limit, so on a display smaller than the minimum
  // the window shrinks to fit.
  const size = {
    width: Math.min(workArea.width, maxWidth, Math.max(minSize.width, wanted.width)),
    height: Math.min(workArea.height, Math.max(minSize.height, wanted.height)),
  }
  // Remembered coordinates mean something only on their own display; on another one just the size
  // is kept and the window is centred.
  const keepsPosition = remembered && last.matched && last.display.id === displayId
  let bounds = clampInto(keepsPosition ? { ...remembered.bounds, ...size } : centredIn(workArea, size), workArea)

  const isTaken = ({ x, y }: Rectangle) => occupied.some((other) => other.x === x && other.y === y)
  // Each step moves 28 right and down while another window has exactly this corner. After twelve
  // steps, or once clamping stops all movement in the work area's corner, an overlap is accepted.
  for (let steps = 0; steps < maxCascades && isTaken(bounds); steps++) {
    const next = clampInto({ ...bounds, x: bounds.x + cascadeStep, y: bounds.y + cascadeStep }, workArea)
    if (next.x === bounds.x && next.y === bounds.y) break
    bounds = next
  }
  return { bounds, fullscreen: false, maximize: false, matched: true, displayId }
}

/** The record of a window that nothing of its own is remembered of. */
export function defaultWindowRecord(
  key: string,
  connection: WindowConnection,
  latest: Placement | undefined,
  primaryDisplay: Display,
): WindowRecord {
  const { workArea } = primaryDisplay
  const bounds = centredIn(workArea, fitSize(defaultSizes.main, workArea))
  // A latest placement is used whole, with its display and maximized state; the centred bounds
  // serve only when there is none.
  const placement = latest ?? { ...placementOn(primaryDisplay, bounds), isMaximized: false, isFullScreen: false }
  return { ...placement, key, route: rootRoute, connection }
}

/**
 * Takes the display's full bounds, not its work area, because matching compares full bounds. An
 * empty label is left out, so it can't match another unlabelled display.
 */
export const placementOn = ({ id, bounds: displayBounds, label, scaleFactor }: Display, bounds: Rectangle) => ({
  version: 1 as const,
  bounds,
  displayId: id,
  displayBounds,
  ...(label && { displayLabel: label }),
  displayScaleFactor: scaleFactor,
})

const fitSize = ({ width, height }: Size, area: Size): Size => ({
  width: Math.min(width, area.width),
  height: Math.min(height, area.height),
})

export const centredIn = (area: Rectangle, { width, height }: Size): Rectangle => ({
  x: area.x + Math.round((area.width - width) / 2),
  y: area.y + Math.round((area.height - height) / 2),
  width,
  height,
})

/**
 * The size shrinks first, so the furthest allowed position never lies before the area's start. A
 * window 1280 wide at x 900 in an area from 0 to 1920 moves to 640.
 */
export function clampInto(bounds: Rectangle, area: Rectangle): Rectangle {
  const { width, height } = fitSize(bounds, area)
  return {
    x: Math.max(area.x, Math.min(bounds.x, area.x + area.width - width)),
    y: Math.max(area.y, Math.min(bounds.y, area.y + area.height - height)),
    width,
    height,
  }
}

/** The display that shows the middle of the window. */
export function findDisplay({ x, y, width, height }: Rectangle, displays: readonly Display[]): Display {
  // Right and bottom edges are exclusive, so a middle on the border of two adjoining displays
  // belongs to one. A middle outside them all gives the first display, so the list must not be
  // empty.
  const [left, top] = [x + width / 2, y + height / 2]
  const holding = displays.find(
    ({ bounds }) =>
      left >= bounds.x && left < bounds.x + bounds.width && top >= bounds.y && top < bounds.y + bounds.height,
  )
  return holding ?? displays[0]!
}
