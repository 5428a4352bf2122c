/*
 * Turns the attributes and colours of one screen cell into a single escape sequence, which begins
 * with a reset (0) and so doesn't depend on the style before it.
 */
import type { ScreenCell } from './emulator.ts'

/** Escape text that makes a terminal write like this cell. */
export function styleOf(cell: ScreenCell): string {
  const flags = [
    cell.isBold() && 1,
    cell.isDim() && 2,
    cell.isItalic() && 3,
    cell.isUnderline() && 4,
    cell.isBlink() && 5,
    cell.isInverse() && 7,
    cell.isInvisible() && 8,
    cell.isStrikethrough() && 9,
    cell.isOverline() && 53,
  ]
  const foreground = colour(30, cell.getFgColor(), cell.isFgRGB(), cell.isFgPalette())
  const background = colour(40, cell.getBgColor(), cell.isBgRGB(), cell.isBgPalette())
  return `\x1b[${[0, ...flags.filter(Boolean), ...foreground, ...background].join(';')}m`
}

/** `base` is 30 for the foreground and 40 for the background. */
function colour(base: number, value: number, isRgb: boolean, isPalette: boolean): number[] {
  // The three parts are packed into one number: 0xff8000 as foreground gives 38;2;255;128;0.
  if (isRgb) return [base + 8, 2, value >> 16, (value >> 8) & 255, value & 255]
  // The default colour needs no code, as the reset has already chosen it.
  if (!isPalette) return []
  if (value >= 16) return [base + 8, 5, value]
  // As foreground, palette colour 1 gives 31 and colour 9 gives 30 + 60 + 9 - 8 = 91.
  return [value < 8 ? base + value : base + 60 + value - 8]
}
