/*
 * Gathers what the placement rules need from the shell and the registry, then takes one of two
 * paths. A window with a saved placement goes back to it, and any other is placed by its kind, its
 * opener and the open windows.
 */
import type { Shell } from '#platform/shell.ts'
import type { ShellWindow } from '#platform/window.ts'
import {
  centredIn,
  defaultSizes,
  findDisplay,
  placeNewWindow,
  placeRestoredWindow,
  type PlacedKind,
  type WindowPlace,
} from './placement.ts'
import type { Placement } from './window-record.ts'
import type { WindowRegistry } from './window-registry.ts'

export interface WindowToPlace {
  restoreFrom: Placement | undefined
  kind: PlacedKind
  /** The window that the person was in. */
  opener: ShellWindow | undefined
  others: readonly ShellWindow[]
  zoom: number
}

/** Where a window goes, on the displays that there are now. */
export function placeWindow(
  { restoreFrom, kind, opener, others, zoom }: WindowToPlace,
  shell: Pick<Shell, 'displays' | 'primaryDisplay'>,
  registry: Pick<WindowRegistry, 'latestWindowState' | 'overlayPlacement'>,
): WindowPlace {
  const [displays, primary] = [shell.displays(), shell.primaryDisplay()]
  if (restoreFrom) {
    const place = placeRestoredWindow(restoreFrom, displays, primary, defaultSizes[kind])
    // Without its display the place has a size but no position, so it is centred here: 1280 by 840
    // in a 1920 by 1040 work area at the origin lands at 320, 100.
    return place.matched ? place : { ...place, bounds: centredIn(primary.workArea, place.bounds) }
  }
  return placeNewWindow({
    remembered:
      kind === 'launcher'
        ? undefined
        : kind === 'main'
          ? registry.latestWindowState()
          : registry.overlayPlacement(kind),
    displays,
    primary,
    occupied: others.map((other) => other.normalBounds()),
    openerDisplay: opener && findDisplay(opener.normalBounds(), displays),
    kind,
    zoom,
  })
}
