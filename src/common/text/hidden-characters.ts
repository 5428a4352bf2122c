/**
 * Characters that show nothing, or turn the order of what follows around, can make a text look like another one. Here stands
 * which ones a person has to see before they decide or judge by a text.
 */

/** Most texts hold none of them, and this is quick. `\r` is looked at below: many lines end with it. */
const mayHide = /[\p{Default_Ignorable_Code_Point}\u2028\u2029\uFFF9-\uFFFB\0-\x08\x0B-\x1F\x7F-\x9F]/u

/** Writing that can't do without characters of its own between its letters. */
const joined = [
  'Arabic',
  'Syriac',
  'Mongolian',
  'Devanagari',
  'Bengali',
  'Gurmukhi',
  'Gujarati',
  'Oriya',
  'Tamil',
  'Telugu',
  'Kannada',
  'Malayalam',
  'Sinhala',
  'Khmer',
  'Myanmar',
]
  .map((script) => String.raw`\p{Script_Extensions=${script}}`)
  .join('')

const proper = [
  // The flags of England, Scotland and Wales. Any other text in such characters would be read by an agent alone.
  String.raw`\u{1F3F4}\u{E0067}\u{E0062}(?:\u{E0065}\u{E006E}\u{E0067}|\u{E0073}\u{E0063}\u{E0074}|\u{E0077}\u{E006C}\u{E0073})\u{E007F}`,
  // Emoji that are made of several ones, or that could also be drawn as a sign.
  String.raw`(?<=\p{Extended_Pictographic}[\u{1F3FB}-\u{1F3FF}\uFE0F]?)\u200D(?=\p{Extended_Pictographic})`,
  String.raw`(?<=\p{Extended_Pictographic})[\uFE0E\uFE0F]`,
  String.raw`(?<=[0-9#*])\uFE0F(?=\u20E3)`,
  String.raw`(?<=\p{Script=Han})[\uFE00-\uFE02\u{E0100}-\u{E01EF}]`,
  String.raw`(?<=[${joined}])[\u180B-\u180F\u200C\u200D]`,
  String.raw`\r(?=\n|$)`,
].join('|')

const properOrHidden = new RegExp(`(${proper})|${mayHide.source}`, 'gu')

const rightToLeft = /[\p{Script=Hebrew}\p{Script=Arabic}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}]/u
/** Marks that set a full stop or a bracket right beside a word that is written to the left, and move no other words. */
const placesPunctuation = /[\u061C\u200E\u200F]/

export interface HiddenCharacter {
  index: number
  length: number
  /** "U+202E" */
  name: string
}

export function findHidden(text: string): HiddenCharacter[] {
  if (!mayHide.test(text)) return []
  const isRightToLeft = rightToLeft.test(text)
  return [...text.matchAll(properOrHidden)].flatMap(({ 0: character, 1: isProper, index }) => {
    if (isProper !== undefined || (isRightToLeft && placesPunctuation.test(character))) return []
    const name = `U+${character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}`
    return { index, length: character.length, name }
  })
}

/** The text with each hidden character by its number. */
export const showHidden = (text: string): string => replaceHidden(text, ({ name }) => `<${name}>`)

export const withoutHidden = (text: string): string => replaceHidden(text, () => '')

function replaceHidden(text: string, write: (character: HiddenCharacter) => string): string {
  let [written, end] = ['', 0]
  for (const character of findHidden(text)) {
    written += text.slice(end, character.index) + write(character)
    end = character.index + character.length
  }
  return written + text.slice(end)
}
