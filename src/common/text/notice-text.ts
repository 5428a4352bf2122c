import { clipText } from './clip-text.ts'

/** About what a phone shows of a notice. */
const maxTextLength = 180
// Commands to a terminal: with parameters, with a text that a bell or a terminator ends, and of one letter.
const escapes = /\u001B(?:\[[0-?]*[ -/]*[@-~]|\][^\u0007\u001B]*(?:\u0007|\u001B\\)?|[@-_])/g
const hiddenCharacters = /[\p{Cc}\u202A-\u202E\u2066-\u2069]/gu

/** Agents and programs write these texts: one line of them, without escapes and without turned writing. */
export function cleanNoticeText(text: string, maxLength = maxTextLength): string {
  const line = text.replace(escapes, '').replace(hiddenCharacters, ' ').replace(/\s+/g, ' ').trim()
  return line.length > maxLength ? `${clipText(line, maxLength - 1)}…` : line
}

/** Nobody is offered a button for something that the notice shows only in part, or other than it is. */
export const isShownWhole = (text: string): boolean =>
  text !== '' && cleanNoticeText(text) === text && !text.endsWith('…') && !/\p{Cf}/u.test(text)
