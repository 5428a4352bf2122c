import { isRecord, recordOf, textOf } from '#common/json/read.ts'

/** The command of a tool call as one would type it. Some agents send it as a list of words. */
export function commandOf(input: unknown): string | undefined {
  const record = recordOf(input)
  const command = record?.command ?? record?.cmd
  if (Array.isArray(command)) return command.map(String).map(quoteWord).join(' ') || undefined
  return textOf(command)
}

const quoteWord = (word: string) => (/^[\w@%+=:,./-]+$/.test(word) ? word : `'${word.replaceAll("'", `'\\''`)}'`)

/** Whether a call's title only repeats its command. */
export const isCommandTitle = (title: string, input: unknown): boolean =>
  title.replaceAll('`', '').trim() === commandOf(input)?.trim()

/** The agent's reason for a call. */
export const purposeOf = (input: unknown): string | undefined => textOf(recordOf(input)?.description)

const commandMembers = new Set(['command', 'cmd', 'description'])

/** The input's other values as text, without the command and its purpose. */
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
