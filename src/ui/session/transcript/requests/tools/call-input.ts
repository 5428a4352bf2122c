import { isRecord, recordOf, textOf } from '#common/json/read.ts'

/** What a tool call is given to run, as one would type it. Some agents give a command as its words. */
export function commandOf(input: unknown): string | undefined {
  const record = recordOf(input)
  const command = record?.command ?? record?.cmd
  if (Array.isArray(command)) return command.map(String).map(quoteWord).join(' ') || undefined
  return textOf(command)
}

const quoteWord = (word: string) => (/^[\w@%+=:,./-]+$/.test(word) ? word : `'${word.replaceAll("'", `'\\''`)}'`)

/** Some agents title a call with nothing but its command. */
export const isCommandTitle = (title: string, input: unknown): boolean =>
  title.replaceAll('`', '').trim() === commandOf(input)?.trim()

/** Why the agent does it, in its own words. */
export const purposeOf = (input: unknown): string | undefined => textOf(recordOf(input)?.description)

const commandMembers = new Set(['command', 'cmd', 'description'])

/** What the input holds beside the command and its purpose, each as one text. */
export function otherInputOf(input: unknown): { name: string; value: string }[] {
  if (input === undefined || input === null || input === '') return []
  if (!isRecord(input)) return [{ name: '', value: printValue(input) }]
  const isCommand = commandOf(input) !== undefined
  return Object.entries(input)
    .filter(([name, value]) => value !== undefined && value !== null && !(isCommand && commandMembers.has(name)))
    .map(([name, value]) => ({ name, value: printValue(value) }))
}

const printValue = (value: unknown) =>
  typeof value === 'string' ? value : (JSON.stringify(value, undefined, 2) ?? String(value))

/**
 * Characters that show nothing, or turn the order of what follows around, can make a text look like another one. Where
 * a person decides by what they read, these stand there by their number.
 */
export const showHidden = (text: string): string =>
  text.replace(
    // oxlint-disable-next-line no-control-regex -- they are what is looked for
    /[\u0000-\u0008\u000b-\u001f\u007f-\u009f\u00ad\u061c\u180e\u200b-\u200f\u2028-\u202e\u2060-\u206f\ufeff]/g,
    (character) =>
      character === '\r' ? '' : `<U+${character.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}>`,
  )
