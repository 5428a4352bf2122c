/**
 * Turns dates into text, either as a distance from now or as a calendar date in a named style or
 * by tokens. Both ways keep their `Intl` formatters in module-wide maps and reuse them by key. A
 * token format is first merged into one set of `Intl` options; the parts that the formatter yields
 * then take the places of the tokens. A date that isn't valid gives an empty text.
 */
const [second, minute, hour, day] = [1000, 60_000, 3_600_000, 86_400_000]

/** The units from the largest: from which difference on each is used, its length, and its short English suffix. */
const units: readonly [Intl.RelativeTimeFormatUnit, threshold: number, divisor: number, suffix: string][] = [
  ['year', 730 * day, 365 * day, 'yr'],
  ['month', (365 * day) / 12, (365 * day) / 12, 'mo'],
  ['week', 7 * day, 7 * day, 'wk'],
  ['day', day, day, 'd'],
  ['hour', hour, hour, 'h'],
  ['minute', minute, minute, 'm'],
  ['second', second, second, 's'],
]

/** The formatted dates stand in texts for agents and in logs, which are English. */
const applicationLocale = 'en-US'
const localeMatcher = 'best fit'

const relativeFormatters = new Map<string, Intl.RelativeTimeFormat>()
const dateFormatters = new Map<string, Intl.DateTimeFormat>()

/** "2 hours ago"; short, "2h". */
export function formatRelativeTime(
  date: Date | number,
  short = false,
  now = Date.now(),
  locale = applicationLocale,
): string {
  // Negative for the past. An invalid date makes this NaN, which `Intl` would throw on.
  const difference = Number(date) - now
  if (!Number.isFinite(difference)) return ''
  // The first threshold that fits wins: 400 days are below the 730 for years, so they become 13
  // months. Less than a second falls back to seconds.
  const [unit, , divisor, suffix] = units.find(([, threshold]) => threshold <= Math.abs(difference)) ?? units.at(-1)!
  // The short English form drops the direction: 90 seconds ago and in 90 seconds are both `1m`.
  if (short && /^en(?:-|$)/.test(locale)) return `${Math.floor(Math.abs(difference) / divisor)}${suffix}`

  const key = `${locale}:${short}`
  const options = short
    ? ({ style: 'narrow', numeric: 'always' } as const)
    : ({ style: 'long', numeric: 'auto' } as const)
  const formatter = relativeFormatters.get(key) ?? new Intl.RelativeTimeFormat(locale, { localeMatcher, ...options })
  relativeFormatters.set(key, formatter)
  // Truncating rounds towards zero on both sides of now: -90,000 ms is -1.5 minutes and gives -1,
  // where flooring would give -2.
  return formatter.format(Math.trunc(difference / divisor), unit)
}

type Style = 'full' | 'long' | 'medium' | 'short'
/** A date style and, behind a plus sign, a time style: `medium+short`. */
const styleFormat = /^(full|long|medium|short)(?:\+(full|long|medium|short))?$/
/**
 * Order matters: brackets come first so that letters within them aren't read as tokens, and `Do`
 * stands before `DD?`, which would take its `D` and leave the `o`.
 */
const tokenPattern = /\[[^\]]*\]|YYYY|YY|M{1,4}|Do|DD?|d{2,4}|HH?|hh?|mm?|ss?|SSS|[Aa]|ZZ?/g

const partOfLetter: Record<string, Intl.DateTimeFormatPartTypes> = {
  Y: 'year',
  M: 'month',
  D: 'day',
  d: 'weekday',
  H: 'hour',
  h: 'hour',
  m: 'minute',
  s: 'second',
  S: 'fractionalSecond',
  A: 'dayPeriod',
  Z: 'timeZoneName',
}

function optionsOfToken(token: string): Intl.DateTimeFormatOptions {
  // `Do` has two letters but needs the plain number, since its suffix is added later: `2nd`, not
  // `02nd`.
  const digits = token.length === 2 && token !== 'Do' ? '2-digit' : 'numeric'
  const name = token.length === 4 ? 'long' : 'short'
  const options: Record<string, Intl.DateTimeFormatOptions> = {
    Y: { year: digits },
    M: { month: token.length > 2 ? name : digits },
    D: { day: digits },
    d: { weekday: token.length === 2 ? 'narrow' : name },
    H: { hour: digits, hourCycle: 'h23' },
    h: { hour: digits, hourCycle: 'h12' },
    m: { minute: digits },
    s: { second: digits },
    S: { fractionalSecondDigits: 3 },
    A: { dayPeriod: 'narrow', hourCycle: 'h12' },
    a: { dayPeriod: 'narrow', hourCycle: 'h12' },
    Z: { timeZoneName: token.length === 2 ? 'long' : 'short' },
  }
  return options[token.charAt(0)] ?? {}
}

export function dateFormatOptions(format?: string | null): Intl.DateTimeFormatOptions {
  if (!format) return { localeMatcher, dateStyle: 'full', timeStyle: 'short' }
  const [, dateStyle, timeStyle] = (styleFormat.exec(format) ?? []) as (Style | undefined)[]
  // Returns before tokens are looked for, because `Intl` throws when a style is combined with
  // options for single fields.
  if (dateStyle) return { localeMatcher, dateStyle, timeStyle }
  const tokens = format.match(tokenPattern) ?? []
  // Later tokens overwrite the same option of earlier ones, so a format has one form for each
  // field.
  return Object.assign({ localeMatcher }, ...tokens.map(optionsOfToken)) as Intl.DateTimeFormatOptions
}

const ordinalSuffixes: Partial<Record<Intl.LDMLPluralRule, string>> = { one: 'st', two: 'nd', few: 'rd' }
let ordinals: Intl.PluralRules | undefined

/**
 * Writes a date in a style, or by tokens: `MMMM Do, YYYY h:mma`. Text in brackets stays as it is. The locale may be
 * `system`.
 */
export function formatDate(date: Date | number, format?: string | null, locale?: string, cache = true): string {
  if (Number.isNaN(new Date(date).getTime())) return ''
  const formatterFor = (name: string, readOptions: () => Intl.DateTimeFormatOptions) => {
    const key = `${locale ?? ''}:${name}`
    const locales = locale === 'system' ? undefined : (locale ?? applicationLocale)
    // Options are worked out only when the map has no formatter for this locale and name. Without
    // `cache` a kept formatter is still used, but a new one isn't stored, so the map doesn't grow.
    const formatter = dateFormatters.get(key) ?? new Intl.DateTimeFormat(locales, readOptions())
    if (cache) dateFormatters.set(key, formatter)
    return formatter
  }
  const formatter = formatterFor(format ?? '', () => dateFormatOptions(format))
  if (!format || styleFormat.test(format)) return formatter.format(date)

  const parts = formatter.formatToParts(date)
  const partOf = (type: string | undefined, among = parts) => among.find((part) => part.type === type)?.value ?? ''
  return format.replace(tokenPattern, (token) => {
    if (token.startsWith('[')) return token.slice(1, -1)
    if (token === 'a') {
      // Taken from a short time format of its own, and set off by a space: `h:mma` gives `3:04
      // PM`.
      return ` ${partOf('dayPeriod', formatterFor('time:short', () => ({ timeStyle: 'short' })).formatToParts(date))}`
    }
    if (token !== 'Do') return partOf(partOfLetter[token.charAt(0)])
    ordinals ??= new Intl.PluralRules('en', { type: 'ordinal' })
    // The plural rule decides, not the last digit: 2 is `two` and gives `nd`, while 12 is `other`
    // and gives `th`.
    return `${partOf('day')}${ordinalSuffixes[ordinals.select(Number(partOf('day')))] ?? 'th'}`
  })
}
