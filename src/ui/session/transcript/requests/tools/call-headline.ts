import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { commandOf, isCommandTitle, purposeOf } from './call-input.ts'

export interface CallHeadline {
  title: string
  /** What the title leaves out: the command, or the reason for it. */
  detail?: string
}

/** One line for a tool call. Paths begin in the session's folder. */
export function headlineOf(
  { title, rawInput }: Pick<ToolCallEntry, 'title' | 'rawInput'>,
  folder?: string,
): CallHeadline {
  const shown = folder ? title.replaceAll(`${folder}/`, '').replaceAll(`${folder}\\`, '') : title
  const detail = isCommandTitle(title, rawInput) ? purposeOf(rawInput) : commandOf(rawInput)
  return { title: shown, ...(detail && detail !== title && { detail }) }
}

/**
 * Where "Open" leads to: the one place that a call names, or the first of several in one file. What agents write down in
 * their transcripts often begins in the session's folder.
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
