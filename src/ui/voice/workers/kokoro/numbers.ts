/**
 * Turns numbers written in digits into upper-case English words, which are then looked up like
 * other words. The exported readers choose a style, digit by digit, in pairs or as a whole, and
 * readCardinal does the whole numbers in groups of three digits. The index in this list is the
 * number itself, from 0 to 19.
 */
const ones = [
  'ZERO ONE TWO THREE FOUR FIVE SIX SEVEN EIGHT NINE TEN',
  'ELEVEN TWELVE THIRTEEN FOURTEEN FIFTEEN SIXTEEN SEVENTEEN EIGHTEEN NINETEEN',
].flatMap((words) => words.split(' '))
/**
 * The first two are empty because numbers below 20 come from `ones`.
 */
const tens = ['', '', 'TWENTY', 'THIRTY', 'FORTY', 'FIFTY', 'SIXTY', 'SEVENTY', 'EIGHTY', 'NINETY']
/**
 * The names bring their own leading space, as they are appended directly. Six groups of three
 * digits reach up to 1e18, the limit in readNumber.
 */
const powers = ['', ' THOUSAND', ' MILLION', ' BILLION', ' TRILLION', ' QUADRILLION']

const decades: Readonly<Record<number, string>> = {
  10: 'TENS',
  20: 'TWENTIES',
  30: 'THIRTIES',
  40: 'FORTIES',
  50: 'FIFTIES',
  60: 'SIXTIES',
  70: 'SEVENTIES',
  80: 'EIGHTIES',
  90: 'NINETIES',
}

/** The ordinal words that aren't made by adding TH alone. */
const ordinals: Readonly<Record<string, string>> = {
  ONE: 'FIRST',
  TWO: 'SECOND',
  THREE: 'THIRD',
  FIVE: 'FIFTH',
  EIGHT: 'EIGHTH',
  NINE: 'NINTH',
  TWELVE: 'TWELFTH',
}

/**
 * Reads a number as listeners of technical text expect it: ports and codes digit by digit, years in pairs. The parts of
 * a version are read as whole numbers.
 */
export function readNumber(digits: string, isVersionPart = false): string {
  const value = Number(digits)
  if (value < 0) return `MINUS ${readNumber(digits.replace('-', ''), isVersionPart)}`
  if (!Number.isInteger(value)) {
    const [whole, fraction] = String(value).split('.')
    // Goes by the value, so closing zeros vanish: 2.50 is TWO POINT FIVE. What has no fraction
    // here, such as NaN, is read by its digits.
    return fraction === undefined ? readDigits(digits) : `${readCardinal(Number(whole))} POINT ${readDigits(fraction)}`
  }
  if (digits === '0') return 'ZERO'
  // Leading zeros carry meaning in a code: 007 is ZERO ZERO SEVEN.
  if (digits.startsWith('0')) return readDigits(digits)
  if (!isVersionPart) {
    // 404 is FOUR ZERO FOUR, but 300 is THREE HUNDRED; 65535 goes digit by digit, but 10000 is TEN
    // THOUSAND.
    const isCode = (value >= 100 && value <= 999 && value % 100 !== 0) || (value >= 10_001 && value <= 999_999)
    if (isCode) return readDigits(digits)
    // 1987 is NINETEEN EIGHTY SEVEN and 1900 NINETEEN HUNDRED. 2000 to 2009 are left out, so 2005
    // is TWO THOUSAND FIVE.
    const isYear = (value >= 1001 && value <= 1999) || (value >= 2010 && value <= 2999)
    if (isYear) return value % 100 === 0 ? `${readCardinal(value / 100)} HUNDRED` : readYear(value)
  }
  return value < 1e18 ? readCardinal(value) : readDigits(digits)
}

/** Reads a decade such as `1990s`, given without its s. Other numbers stay as they are written. */
export function readDecade(digits: string): string {
  const value = Number(digits)
  // Returning the digits unchanged tells the caller that this is no decade.
  if (!/^[1-9]\d+$/.test(digits) || value > 3000) return digits
  if (value % 1000 === 0) return `${readCardinal(value / 1000)} THOUSANDS`
  // Rounds down to the ten: 1990 gives 90 and so NINETEEN NINETIES, while 1900 gives 0 and so
  // NINETEEN HUNDREDS.
  const decade = Math.floor((value % 100) / 10) * 10
  if (digits.length === 2) return decades[decade] ?? `${readNumber(digits)}S`
  return `${readCardinal(Math.floor(value / 100))} ${decade === 0 ? 'HUNDREDS' : decades[decade]}`
}

/** Reads an ordinal such as `21st`, given without its st. */
export const readOrdinal = (digits: string): string =>
  readCardinal(Number(digits)).replace(/\w+$/, (word) => ordinals[word] ?? `${word.replace(/Y$/, 'IE')}TH`)

const readDigits = (digits: string): string =>
  Array.from(digits.replace(/\D/g, ''), (each) => ones[Number(each)]).join(' ')

function readYear(value: number): string {
  const [century, rest] = [Math.floor(value / 100), value % 100]
  // 1905 is NINETEEN OH FIVE. Full hundreds don't come here; readNumber handles them.
  return `${readCardinal(century)} ${rest < 10 ? `OH ${ones[rest]}` : readCardinal(rest)}`
}

function readCardinal(value: number): string {
  if (value < 1000) return readBelowThousand(value)
  const groups: string[] = []
  for (let [rest, power] = [value, 0]; rest > 0; rest = Math.floor(rest / 1000), power++) {
    // Starts from the lowest group, so each goes in front. Empty groups are skipped: 1000005 is
    // ONE MILLION FIVE.
    if (rest % 1000 > 0) groups.unshift(readBelowThousand(rest % 1000) + powers[power])
  }
  return groups.join(' ')
}

function readBelowThousand(value: number): string {
  if (value < 20) return ones[value]!
  if (value < 100) return [tens[Math.floor(value / 10)], ...(value % 10 ? [ones[value % 10]] : [])].join(' ')
  // 342 gives THREE HUNDRED and then FORTY TWO from a second call; 300 has no rest and stops.
  const rest = value % 100
  return `${ones[Math.floor(value / 100)]} HUNDRED${rest ? ` ${readBelowThousand(rest)}` : ''}`
}
