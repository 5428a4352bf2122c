/*
 * Formats a byte count in the largest fitting unit, in steps of 1024, by the locale's rules.
 */
import type { Translator } from '#contract/messages/translator.ts'

const units = ['byte', 'kilobyte', 'megabyte', 'gigabyte'] as const

/** Writes a number of bytes as `3.4 MB`. */
export function byteSize({ locale }: Pick<Translator, 'locale'>, bytes: number): string {
  // 5000 gives floor(1.23) = 1, so kilobytes. Zero skips the logarithm, and sizes beyond the last
  // unit stay in gigabytes.
  const step = bytes < 1 ? 0 : Math.min(units.length - 1, Math.floor(Math.log(bytes) / Math.log(1024)))
  const format = {
    style: 'unit',
    unit: units[step]!,
    unitDisplay: 'short',
    maximumFractionDigits: step > 1 ? 1 : 0,
  } as const
  return new Intl.NumberFormat(locale, format).format(bytes / 1024 ** step)
}
