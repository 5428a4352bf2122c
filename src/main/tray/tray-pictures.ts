import type { NeedsYouReason } from '#common/attention/needs-you.ts'
import type { Picture } from '#platform/picture.ts'
import type { TrayLevel } from './tray-status.ts'

type Colour = readonly [red: number, green: number, blue: number]
/** What is seen at a point; both axes go from 0 to 1. Null where the desktop shines through. */
type Drawing = (x: number, y: number) => Colour | null

/** The sizes that the panels of the usual desktops need, also on dense screens. */
const traySizes = [16, 22, 24, 32, 48]
const menuIconSize = 16

/**
 * The colours of the icon. Light desktops often have a dark panel all the same, and the darker colour is seen on both.
 */
const ink = { onDark: [236, 244, 243], onLight: [22, 142, 124] } as const
const levelColours: Record<Exclude<TrayLevel, 'none'>, Colour> = {
  working: [79, 143, 247],
  unread: [32, 178, 154],
  failed: [229, 72, 77],
  answer: [240, 156, 24],
}

/** Our planet in the colour of the panel's other icons, with a dot for what waits. */
export function drawTrayIcon(level: TrayLevel, isDark: boolean): Picture[] {
  const colour = isDark ? ink.onDark : ink.onLight
  const drawing: Drawing = (x, y) => {
    if (level !== 'none') {
      const toDot = Math.hypot(x - 0.78, y - 0.78)
      if (toDot < 0.21) return levelColours[level]
      if (toDot < 0.28) return null
    }
    return isOnPlanet(x - 0.5, y - 0.5) ? colour : null
  }
  return traySizes.map((size) => paint(size, drawing))
}

const [ringWidth, ringHeight, tilt] = [0.47, 0.14, -20 * (Math.PI / 180)]

function isOnPlanet(x: number, y: number): boolean {
  const along = x * Math.cos(tilt) + y * Math.sin(tilt)
  const across = y * Math.cos(tilt) - x * Math.sin(tilt)
  const outside = (along / ringWidth) ** 2 + (across / ringHeight) ** 2 - 1
  const slope = 2 * Math.hypot(along / ringWidth ** 2, across / ringHeight ** 2)
  const toRing = Math.abs(outside) / slope
  const isPlanet = Math.hypot(x, y) < 0.29
  // The ring passes before the planet below, and behind it above.
  if (across > 0 && toRing < 0.065) return toRing < 0.035
  return isPlanet || toRing < 0.035
}

/** A shape of its own for each reason, for those who don't tell the colours apart. */
const reasonShapes: Record<NeedsYouReason, (x: number, y: number) => boolean> = {
  answer: (x, y) => Math.hypot(x, y) < 0.3,
  failed: (x, y) => Math.abs(x) + Math.abs(y) < 0.38,
  unread: (x, y) => Math.hypot(x, y) < 0.3 && Math.hypot(x, y) > 0.17,
}

export const drawReasonIcon = (reason: NeedsYouReason): Picture =>
  paint(menuIconSize, (x, y) => (reasonShapes[reason](x - 0.5, y - 0.5) ? levelColours[reason] : null))

/** A mark on a window's icon. Its description tells the count. */
export const drawOverlay = (): Picture =>
  paint(menuIconSize, (x, y) => (Math.hypot(x - 0.5, y - 0.5) < 0.48 ? levelColours.answer : null))

const samples = [0.125, 0.375, 0.625, 0.875]

/** Draws a picture. Each pixel is the mean of several points, which makes the edges smooth. */
function paint(size: number, drawing: Drawing): Picture {
  const rgba = new Uint8Array(size * size * 4)
  for (let at = 0; at < size * size; at++) {
    const seen = samples.flatMap((dx) =>
      samples.flatMap((dy) => {
        const colour = drawing(((at % size) + dx) / size, (Math.floor(at / size) + dy) / size)
        return colour ? [colour] : []
      }),
    )
    if (seen.length === 0) continue
    const mean = (channel: 0 | 1 | 2) => seen.reduce((sum, colour) => sum + colour[channel], 0) / seen.length
    rgba.set([mean(0), mean(1), mean(2), (seen.length / samples.length ** 2) * 255], at * 4)
  }
  return { size, rgba }
}
