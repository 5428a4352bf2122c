import { isRecord } from '#common/json/read.ts'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { commandOf } from './call-input.ts'

/** Longer titles may be cut off. */
const maxTitleLength = 60

/** The input of a call without what the line above it says already. */
export function inputToShow({ title, rawInput }: Pick<ToolCallEntry, 'title' | 'rawInput'>): unknown {
  const command = commandOf(rawInput)
  if (!isRecord(rawInput) || command === undefined) return rawInput
  const { command: _command, cmd: _cmd, description: _purpose, ...rest } = rawInput
  const isInTitle = command.length <= maxTitleLength && title.replaceAll('`', '').trim() === command
  return isInTitle ? rest : { command, ...rest }
}
