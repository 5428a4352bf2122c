/*
 * Holds the last known displays and the dark setting, and emits an event only when one of them
 * really changes. Displays come from asking a browser session, the dark setting from whoever calls
 * `setDark`. State is replaced before the event goes out, and events carry no data, so listeners
 * read the getters. The list of displays is never empty, which `scaleAt` relies on.
 */
import { Events } from '../events.ts'
import type { Display, Rectangle } from '../window.ts'
import type { DevtoolsSession } from './devtools.ts'

interface ScreenInfo {
  id: string
  left: number
  top: number
  width: number
  height: number
  availLeft: number
  availTop: number
  availWidth: number
  availHeight: number
  devicePixelRatio: number
  label: string
  isPrimary: boolean
}

const guess: Rectangle = { x: 0, y: 0, width: 1280, height: 800 }

/** What pages can tell of the screens that the windows are on. */
export class Screens {
  readonly events = new Events<{ displays: []; theme: [] }>()
  #isDark = false
  /** The primary one first; assumed until a window could ask. */
  #displays: Display[] = [{ id: '', bounds: guess, workArea: guess, scaleFactor: 1 }]

  get isDark(): boolean {
    return this.#isDark
  }
  get displays(): Display[] {
    return [...this.#displays]
  }

  setDark(isDark: boolean): void {
    if (isDark === this.#isDark) return
    this.#isDark = isDark
    this.events.emit('theme')
  }

  async read(session: DevtoolsSession): Promise<void> {
    const { screenInfos } = await session.send<{ screenInfos: ScreenInfo[] }>('Emulation.getScreenInfos')
    // The sort is stable, so screens that are not primary keep the browser's order. An empty
    // answer is ignored below, which keeps the list filled.
    const found = screenInfos.toSorted((one, other) => Number(other.isPrimary) - Number(one.isPrimary)).map(toDisplay)
    if (found.length === 0 || JSON.stringify(found) === JSON.stringify(this.#displays)) return
    this.#displays = found
    this.events.emit('displays')
  }

  /** The scale of the display that shows this point. */
  scaleAt({ x, y }: Pick<Rectangle, 'x' | 'y'>): number {
    // The right and lower edges are excluded: with two screens of width 1280 side by side, x =
    // 1280 belongs to the second alone.
    const display = this.#displays.find(
      ({ bounds }) => x >= bounds.x && x < bounds.x + bounds.width && y >= bounds.y && y < bounds.y + bounds.height,
    )
    // A point in no display gets the scale of the first.
    return (display ?? this.#displays[0]!).scaleFactor
  }
}

function toDisplay(screen: ScreenInfo): Display {
  const { left: x, top: y, width, height, availLeft, availTop, availWidth, availHeight } = screen
  return {
    id: screen.id,
    bounds: { x, y, width, height },
    workArea: { x: availLeft, y: availTop, width: availWidth, height: availHeight },
    ...(screen.label && { label: screen.label }),
    scaleFactor: screen.devicePixelRatio,
  }
}
