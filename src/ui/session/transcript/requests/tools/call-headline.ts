import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { commandOf, isCommandTitle, purposeOf } from './call-input.ts'

export interface CallHeadline {
  title: string
  /** What the title leaves out: the command, or its purpose. */
  detail?: string
}

/** The line that describes a tool call. Paths are relative to the session's folder. */
export function headlineOf(
  { title, rawInput }: Pick<ToolCallEntry, 'title' | 'rawInput'>,
  folder?: string,
): CallHeadline {
  const shown = folder ? title.replaceAll(`${folder}/`, '').replaceAll(`${folder}\\`, '') : title
  const detail = isCommandTitle(title, rawInput) ? purposeOf(rawInput) : commandOf(rawInput)
  return { title: shown, ...(detail && detail !== title && { detail }) }
}

/**
 * The file that "Open" opens: the only one that a call names, or the first place when all are in one file. Agents often
 * name paths relative to the session's folder.
 */
export function openTargetOf(
  { locations }: Pick<ToolCallEntry, 'locations'>,
  folder: string | undefined,
): { path: string; line?: number } | undefined {
  const [first, ...others] = (locations ?? []).filter(({ path }) => path)
  if (!first || others.some(({ path }) => path !== first.path)) return undefined
  const isWhole = !folder || /^(?:[~\\/]|[a-z]:)/i.test(first.path)
  return { path: isWhole ? first.path : `${folder}/${first.path}`, ...(first.line && { line: first.line }) }
}
