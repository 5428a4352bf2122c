/**
 * Turns typed text into `HH:MM` and finds the words that a locale has for the halves of the day. A
 * pattern splits the text into digits and a word before or after them; `parseTimeText` then checks
 * the ranges and moves the hour to the 24-hour clock. The words are read from
 * `Intl.DateTimeFormat` and kept for each locale.
 */
export interface DayPeriodWords {
  am: readonly string[]
  pm: readonly string[]
}

const builtInWords: DayPeriodWords = { am: ['am', 'a'], pm: ['pm', 'p'] }
const wordsByLocale = new Map<string, DayPeriodWords>()

/** Some languages write the period before the digits. */
const timePattern =
  /^(?<before>\p{L}[\p{L}\p{M}.\s]*)?(?<hours>\d{1,4})(?:[:.h\s](?<minutes>\d{2}))?\s*(?<after>\p{L}[\p{L}\p{M}.\s]*)?$/u

const normalizeWord = (word: string) => word.toLowerCase().replaceAll(/[.\s]/g, '')

/** `HH:MM` of a 24-hour clock, the empty text for no time, or null for what isn't a time. */
export function parseTimeText(text: string, words: DayPeriodWords): string | null {
  const trimmed = text.trim()
  if (!trimmed) return ''
  const { before, hours: digits, minutes: minuteDigits, after } = timePattern.exec(trimmed)?.groups ?? {}
  if (!digits || (before && after) || (minuteDigits && digits.length > 2)) return null
  // Three or four digits hold the minutes in their last two: 115 is 1 and 15.
  const isJoined = digits.length > 2
  let hours = Number(isJoined ? digits.slice(0, -2) : digits)
  const minutes = Number(isJoined ? digits.slice(-2) : (minuteDigits ?? 0))

  const period = normalizeWord(before ?? after ?? '')
  if (period) {
    // The built-in words count beside those passed in, so `1pm` is read whatever the locale.
    const isIn = (half: keyof DayPeriodWords) =>
      [...words[half], ...builtInWords[half]].some((word) => normalizeWord(word) === period)
    if ((!isIn('am') && !isIn('pm')) || hours < 1 || hours > 12) return null
    // The remainder makes 12 a 0 first: 12am is 0, 12pm is 12 and 1pm is 13.
    hours = (hours % 12) + (isIn('pm') ? 12 : 0)
  }
  return hours > 23 || minutes > 59 ? null : timeValue(hours, minutes)
}

export const timeValue = (hours: number, minutes: number): string =>
  [hours, minutes].map((part) => String(part).padStart(2, '0')).join(':')

export function dayPeriodWords(locale: string): DayPeriodWords {
  const known = wordsByLocale.get(locale)
  if (known) return known
  try {
    const format = new Intl.DateTimeFormat(locale, { hour: 'numeric', hour12: true, timeZone: 'UTC' })
    const withWordOf = (hour: number, words: readonly string[]) => {
      const word = format.formatToParts(Date.UTC(2026, 0, 1, hour)).find(({ type }) => type === 'dayPeriod')?.value
      return word === undefined || words.includes(word) ? [...words] : [...words, word]
    }
    const words = { am: withWordOf(0, builtInWords.am), pm: withWordOf(12, builtInWords.pm) }
    // Reached only if the locale was accepted, so the fallback below isn't kept.
    wordsByLocale.set(locale, words)
    return words
  } catch {
    // No such locale.
    return { am: [...builtInWords.am], pm: [...builtInWords.pm] }
  }
}
