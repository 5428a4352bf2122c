import type { ListEntry } from '#ui/session/transcript/rows/entries/list-entries.ts'

/** A prompt of the person, by its place among the transcript's rows. */
export interface PromptAnchor {
  rowIndex: number
}

/** The rows on screen; `end` is -1 until they are known. */
export interface VisibleRange {
  start: number
  end: number
}

export const nothingVisible: VisibleRange = { start: 0, end: -1 }

export const listPromptAnchors = (entries: readonly ListEntry[]): PromptAnchor[] =>
  entries.flatMap((entry, rowIndex) => (entry.type === 'user' && !entry.origin ? [{ rowIndex }] : []))

/** The prompt to which the topmost row belongs; -1 above the first one. */
export const anchorAtViewport = (anchors: readonly PromptAnchor[], { start }: VisibleRange): number =>
  anchors.findLastIndex(({ rowIndex }) => rowIndex <= start)

/**
 * The prompt before or after the active one; null at either end. Somebody who reads an answer first goes back to its own
 * prompt.
 */
export function stepAnchor(
  anchors: readonly PromptAnchor[],
  active: number,
  step: -1 | 1,
  { start }: VisibleRange,
): number | null {
  const isAbove = (anchors[active]?.rowIndex ?? start) < start
  const next = step === -1 && isAbove ? active : active + step
  return anchors[next] ? next : null
}
