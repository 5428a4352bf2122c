import { clipText } from './clip-text.ts'
import { showHidden } from './hidden-characters.ts'
import { withoutTerminalEscapes } from './terminal-escapes.ts'

/** About what a phone shows of a notice. */
const maxTextLength = 180

/** Agents and programs write these texts: one line of them, without escapes, and with what it would hide. */
export function cleanNoticeText(text: string, maxLength = maxTextLength): string {
  const line = showHidden(withoutTerminalEscapes(text).replace(/\s+/g, ' ').trim())
  return line.length > maxLength ? `${clipText(line, maxLength - 1)}…` : line
}

/** Whether a notice shows a text whole and as it is. Nobody is offered a button for anything else. */
export const isShownWhole = (text: string): boolean =>
  text !== '' && cleanNoticeText(text) === text && !text.endsWith('…')
