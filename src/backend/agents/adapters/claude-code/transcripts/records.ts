import { isRecord, parseJson, recordOf, recordsOf, type JsonRecord } from '#common/json/read.ts'
import { withoutPasteMarks } from '#common/prompts/paste-marks.ts'
import { textsOf } from '#backend/agents/adapters/shared/transcript-updates.ts'

export const interruptionMarker = '[Request interrupted by user'

/** What the program writes into the user's records when it runs a command by itself. */
const localOutput = /^\s*<(local-command-(stdout|stderr|caveat)|bash-(stdout|stderr)|task-notification)>/

export const parseRecord = (line: string) => recordOf(parseJson(line))
export const parseRecords = (text: string) => recordsOf(text.split('\n').map(parseJson))
export const stringOf = (value: unknown) => (typeof value === 'string' ? value : undefined)
export const contentOf = (record: JsonRecord) => recordOf(record.message)?.content
export const blocksOf = (record: JsonRecord, type: string) =>
  recordsOf(contentOf(record)).filter((block) => block.type === type)

export const promptTextOf = (record: JsonRecord) => withoutPasteMarks(textsOf(contentOf(record)).join('\n'))

/** The name, with its slash, of the command that a prompt called. */
export const slashCommandOf = (text: string) =>
  text.startsWith('<command-') ? /<command-name>\s*(\/?[^<\s]+)\s*<\/command-name>/.exec(text)?.[1] : undefined

export const isRealPrompt = (text: string) =>
  text.trim() !== '' && !text.startsWith(interruptionMarker) && !localOutput.test(text)

/** Whether a person sent the record, and not a tool's result or the program's own note. */
export function isUserPrompt(record: JsonRecord): boolean {
  if (record.type !== 'user' || record.isSidechain || record.isMeta || record.isCompactSummary) return false
  if (blocksOf(record, 'tool_result').length > 0) return false
  return isRealPrompt(promptTextOf(record)) || blocksOf(record, 'image').length > 0
}

/** JSON that doesn't depend on the order of members. */
export const stableText = (value: unknown): string =>
  JSON.stringify(value ?? null, (_name, member: unknown) =>
    isRecord(member) ? Object.fromEntries(Object.entries(member).toSorted(([a], [b]) => (a < b ? -1 : 1))) : member,
  )
