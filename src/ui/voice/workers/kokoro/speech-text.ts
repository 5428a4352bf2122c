/*
 * Rewrites text through a fixed chain of replacements, each of which works on what the one before
 * it left. Markdown marks and symbols go first, then abbreviations, ranges and versions, then
 * paths and dotted names while their dots, slashes and underscores are still there. Camel case is
 * split before acronyms are spelled, so that `HTTPServer` yields `HTTP` on its own. The caller's
 * lexicon decides which words in capitals are spoken whole, except for those in `alwaysSpelled`.
 */
import { readNumber } from './numbers.ts'
import { abbreviations, alwaysSpelled, spellWord } from './speech-words.ts'

/** Whether the lexicon has an upper-case word. */
export type IsKnownWord = (word: string) => boolean

/**
 * The closing marks must equal the opening ones and touch the text, so `2 * 3 * 4` isn't taken for
 * emphasis.
 */
const unwrapped = /(`+|\*{1,3})(\S(?:.*?\S)?)\1/g

/**
 * The order matters. `!==` goes before `==`, which would otherwise leave a lone `!`. A unit gets
 * its space before the commas go: `1,250ms` becomes `1,250 ms`, and only then does a word border
 * follow the three digits, which gives `1250 ms`.
 */
const rules: readonly (readonly [RegExp, string])[] = [
  [/[’‘]/g, "'"],
  [/\[([^\]]+)\]\([^)\s]+\)/g, '$1'],
  [/https?:\/\/(?:www\.)?/g, ''],
  [/\s*(?:->|=>|→|⇒)\s*/g, ' to '],
  [/\s*(?:<=|≤)\s*/g, ' at most '],
  [/\s*(?:>=|≥)\s*/g, ' at least '],
  [/\s*!==?\s*/g, ' is not '],
  [/\s*={2,3}\s*/g, ' equals '],
  [/\bC\+\+/g, 'C plus plus'],
  [/\bC#/g, 'C sharp'],
  [/#(?=\d)/g, 'number '],
  [/(\w)\(\)/g, '$1'],
  [/\$(\d[\d.,]*)/g, '$1 dollars'],
  // `12s` is a time, but `the 80s` and `1990s` are not.
  [/(?<![\w.]|\bthe )(\d{1,3}|\d+\.\d+)s\b/gi, '$1 seconds'],
  [/(?<![\w.])(\d+(?:\.\d+)?)(?=(?:ms|[kmg]b)\b)/gi, '$1 '],
  // Groups of thousands are one number.
  [/(?<=\d),(?=\d{3}\b)/g, ''],
]

const abbreviation = new RegExp(`\\b(?:${Object.keys(abbreviations).join('|')})\\b`, 'gi')
/** A range such as `3-5`, but not `+12 -4`. */
const range = /(?<![\w.-])(\d+)(\s?)[-–]\2(?=\d+(?![\w-]))/g
const version = /\b(v(?:ersion )?)?(\d+(?:\.\d+)+)\b/gi
const atSign = /\s*@\s*/g
const path = /[\w~.@-]*(?:\/[\w~.@-]*)+/g
/** The dot of `.env`, which would be read as the end of a sentence. */
const hiddenFile = /(?<![\w.])\.(?=[a-z])/gi
/**
 * The lookahead wants a letter, so that `3.14` stays a number.
 */
const dottedName = /(?<![\w.])(?=[\w.]*[a-z])\w+(?:\.\w+)+/gi
const identifier = /\b[a-z][a-z\d]*\b/gi
/**
 * Two small letters must follow the capitals, so that the plural `PRs` isn't split.
 */
const isCamelCase = (word: string) => /[a-z][A-Z]|[A-Z][A-Z][a-z]{2}/.test(word)
const separators = /(?<=[a-z\d])-(?=[a-z])|[|<>{}[\]\\^=*~/]+/gi
const acronym = /\b([A-Z]{2,})(s)?\b/g

const collapse = (text: string) =>
  text
    .replace(/\s+/g, ' ')
    .replace(/ (?=[.,;:!?](?:\s|$))/g, '')
    .trim()

/** Rewrites what programmers write into words that a listener understands. */
export function normalizeSpeechText(text: string, isKnownWord: IsKnownWord = () => false): string {
  const readPart = (part: string) => (/^[A-Z]{2,}$/.test(part) && !isKnownWord(part) ? spellWord(part) : part)
  const readNames = (name: string) => name.split('.').map(readPart).join(' dot ')

  let result = text.replace(unwrapped, '$2')
  for (const [pattern, replacement] of rules) result = result.replace(pattern, replacement)
  result = result
    .replace(abbreviation, (short) => abbreviations[short.toUpperCase()] ?? short)
    .replace(range, '$1 to ')
    .replace(version, (whole: string, prefix: string | undefined, digits: string) => readVersion(whole, prefix, digits))
    .replace(atSign, ' at ')
    .replace(path, (match) => {
      // Dots at the end belong to the sentence: they are set aside here and put back behind the
      // spoken path.
      const name = match.replace(/\.+$/, '')
      return (
        (isPath(name) ? readPath(name, readNames) : name.split('/').filter(Boolean).join(' ')) +
        match.slice(name.length)
      )
    })
    .replace(hiddenFile, 'dot ')
    .replace(dottedName, (name) => (name.split('.').every(({ length }) => length === 1) ? name : readNames(name)))
    .replace(identifier, (word) =>
      isCamelCase(word) && !isKnownWord(word.toUpperCase())
        ? word.replace(/(?<=[a-z])(?=[A-Z])|(?<=[A-Z])(?=[A-Z][a-z]{2})/g, ' ')
        : word,
    )
    .replaceAll('_', ' ')
    .replace(separators, ' ')
    .replaceAll('&', ' and ')
    .replaceAll('%', ' percent ')
    .replaceAll('+', ' plus ')
    .replace(acronym, (whole: string, word: string, plural: string | undefined) =>
      readAcronym(whole, word, plural, isKnownWord),
    )
  return collapse(result)
}

/** Reads a version. Two parts without a `v` before them are a decimal number. */
function readVersion(whole: string, prefix: string | undefined, digits: string): string {
  const parts = digits.split('.')
  if (!prefix && parts.length < 3) return whole
  // `readNumber` answers in capitals, which the acronym step would take for something to spell;
  // hence the lower case. `v1.10.0` becomes `version one point ten point zero`.
  const read = parts.map((part) => readNumber(part, true).toLowerCase()).join(' point ')
  return prefix ? `version ${read}` : read
}

function isPath(name: string): boolean {
  const parts = name.split('/')
  const looksLikePath = /^[/~.]/.test(name) || parts.length >= 3 || /^[^.]+\.[a-z\d]{1,5}$/i.test(parts.at(-1)!)
  // Without a letter it is no path, so `1/2/3` is read as `1 2 3`.
  return looksLikePath && /[a-z]/i.test(name)
}

function readPath(name: string, readNames: (part: string) => string): string {
  const special: Record<string, string> = { '~': 'home', '.': 'dot', '..': 'dot dot' }
  return ` ${collapse(
    name
      .split('/')
      .map((part) => special[part] ?? readNames(part))
      .join(' slash '),
  )} `
}

function readAcronym(whole: string, word: string, plural: string | undefined, isKnownWord: IsKnownWord): string {
  const ending = plural ? "'s" : ''
  if (alwaysSpelled.has(word)) return spellWord(word) + ending
  // A plural that the lexicon has itself stays as it is; otherwise the singular is looked up, and
  // `'s` is added to the word or its letters.
  if (isKnownWord(whole.toUpperCase())) return whole
  return (isKnownWord(word) ? word : spellWord(word)) + ending
}
