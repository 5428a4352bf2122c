import { isRecord } from '#common/json/read.ts'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { commandOf } from './call-input.ts'

/** Longer titles may be cut off on screen, so their text is shown again below. */
const maxTitleLength = 60

/** A tool call's input without what its title says already. */
export function inputToShow({ title, rawInput }: Pick<ToolCallEntry, 'title' | 'rawInput'>): unknown {
  const command = commandOf(rawInput)
  if (!isRecord(rawInput) || command === undefined) return rawInput
  const { command: _command, cmd: _cmd, description: _purpose, ...rest } = rawInput
  const isInTitle = command.length <= maxTitleLength && title.replaceAll('`', '').trim() === command
  return isInTitle ? rest : { command, ...rest }
}
