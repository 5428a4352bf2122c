import type { ListEntry } from '#ui/session/transcript/rows/entries/list-entries.ts'

/** A prompt of the person, with its index among the transcript's rows. */
export interface PromptAnchor {
  rowIndex: number
}

/** The indexes of the visible rows; `end` is -1 until they are known. */
export interface VisibleRange {
  start: number
  end: number
}

export const nothingVisible: VisibleRange = { start: 0, end: -1 }

export const listPromptAnchors = (entries: readonly ListEntry[]): PromptAnchor[] =>
  entries.flatMap((entry, rowIndex) => (entry.type === 'user' && !entry.origin ? [{ rowIndex }] : []))

/** The index of the prompt to which the first visible row belongs; -1 before the first prompt. */
export const anchorAtViewport = (anchors: readonly PromptAnchor[], { start }: VisibleRange): number =>
  anchors.findLastIndex(({ rowIndex }) => rowIndex <= start)

/**
 * The previous or next prompt; null at either end. From the middle of an answer, the previous one is the answer's own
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
