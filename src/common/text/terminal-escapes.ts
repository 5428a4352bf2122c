// Commands to a terminal: with parameters, with a text that a bell or a terminator ends, and of one letter. Where a text was
// cut off within one, the lines below are no part of it.
const escapes = /\u001B(?:\[[0-?]*[ -/]*[@-~]|\][^\u0007\u001B\n]*(?:\u0007|\u001B\\)?|[@-_])/g

/** The text without the colours, links and cursor movements that programs print for a terminal. */
export const withoutTerminalEscapes = (text: string): string => text.replace(escapes, '')

/**
 * The text as a terminal would show it, without colours. Of a line that was written over again and again the last state
 * stays.
 */
export function printTerminalText(text: string): string {
  return withoutTerminalEscapes(text)
    .replaceAll('\r\n', '\n')
    .replace(/^.*\r(?!$)/gm, '')
    .replaceAll('\r', '')
    .trimEnd()
}
