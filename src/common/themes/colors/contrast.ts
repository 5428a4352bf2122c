import { linearize, type SrgbBytes } from './color-space.ts'
import type { ResolvedColor } from './color-values.ts'

/** The least contrast between words and what they stand on. */
export const minTextContrast = 4.5
/** The least contrast between a mark that has to be seen, such as a cursor, and what it stands on. */
export const minMarkContrast = 3

/**
 * The contrast of two colours: from 1, the same colour, to 21, black on white, as the Web Content Accessibility
 * Guidelines 2 measure it.
 */
export function measureContrast(one: SrgbBytes, other: SrgbBytes): number {
  const [darker, lighter] = [measureLuminance(one), measureLuminance(other)].sort((a, b) => a - b)
  return (lighter! + 0.05) / (darker! + 0.05)
}

function measureLuminance(rgb: SrgbBytes): number {
  const [red, green, blue] = rgb.map((byte) => linearize(byte / 255))
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!
}

/** The colour that is seen where a translucent one lies over an opaque ground. */
export function layOver({ rgb, alpha }: ResolvedColor, ground: SrgbBytes): SrgbBytes {
  const share = Math.min(1, alpha)
  const blend = (index: 0 | 1 | 2) => Math.round(rgb[index] * share + ground[index] * (1 - share))
  return [blend(0), blend(1), blend(2)]
}
