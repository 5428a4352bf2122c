import type { MetricAnswer } from '#common/insights/metrics.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { durationText } from '#ui/work/usage/prompt-cache.ts'

type Measured = Pick<MetricAnswer, 'unit' | 'currencies'>

/** A dash where nobody knows the value: it is no zero. */
export const unknownValue = '—'

export function formatFigure(t: Translator, value: number | null | undefined, { unit, currencies }: Measured): string {
  if (value === null || value === undefined) return unknownValue
  switch (unit) {
    case 'ms':
      return durationText(t, value)
    case 'money':
      return formatMoney(value, currencies, t.locale)
    case 'percent':
      return new Intl.NumberFormat(t.locale, { style: 'percent', maximumFractionDigits: 0 }).format(value / 100)
    default:
      return formatCount(value, t.locale)
  }
}

/** Whole up to ten thousand, and short above: 9,876 and 1.2M. */
export const formatCount = (value: number, locale: string): string =>
  new Intl.NumberFormat(
    locale,
    value < 10_000 ? { maximumFractionDigits: 0 } : { notation: 'compact', maximumFractionDigits: 1 },
  ).format(value)

/** An amount in an unnamed currency, or in several, belongs to none: it is a plain number. */
export function formatMoney(value: number, currencies: readonly string[] = [], locale: string): string {
  const digits = { minimumFractionDigits: 2, maximumFractionDigits: 2 }
  const [currency] = currencies
  if (currencies.length === 1 && currency) {
    try {
      return new Intl.NumberFormat(locale, { style: 'currency', currency, ...digits }).format(value)
    } catch {
      // Agents name currencies that no locale knows, such as credits.
      return `${new Intl.NumberFormat(locale, digits).format(value)} ${currency}`
    }
  }
  return new Intl.NumberFormat(locale, digits).format(value)
}

const colours = ['blue', 'orange', 'purple', 'teal', 'pink', 'yellow', 'green', 'indigo'] as const

/** The colour of a series, by its place in the chart. */
export const seriesColour = (index: number): string => `oklch(var(--group-${colours[index % colours.length]}))`
