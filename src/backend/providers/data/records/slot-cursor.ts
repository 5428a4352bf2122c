import { isCount, isPositiveInteger } from '#common/json/checks.ts'
import { isRecord, parseJson, recordOf, textOf } from '#common/json/read.ts'

/** The position of one of the several reads behind a page. */
export interface SlotState {
  /** How many rows were delivered so far. */
  loaded?: number
  omissionLimit?: number
  omissionTotalCount?: number
  cursor?: string
  /** The page to read next, when there is no cursor. */
  retryPage?: number
  /** Set when the last read at this position has failed. */
  failed?: true
  done?: true
}

export function parseSlotCursor(text: string | undefined): Map<string, SlotState> {
  const { v, slots } = recordOf(parseJson(text ?? '')) ?? {}
  const states = new Map<string, SlotState>()
  if (v !== 1 || !isRecord(slots)) return states
  for (const [slot, value] of Object.entries(slots)) {
    if (!isRecord(value)) continue
    const { loaded, omissionLimit, omissionTotalCount, retryPage, failed, done } = value
    const cursor = textOf(value.cursor)
    const position: SlotState | undefined = cursor
      ? { cursor }
      : isPositiveInteger(retryPage)
        ? { retryPage }
        : done === true
          ? { done }
          : undefined
    if (!position) continue
    states.set(slot, {
      ...(isCount(loaded) && { loaded }),
      ...(isCount(omissionLimit) && { omissionLimit }),
      ...(isCount(omissionTotalCount) && { omissionTotalCount }),
      ...(failed === true && { failed }),
      ...position,
    })
  }
  return states
}

export const writeSlotCursor = (states: ReadonlyMap<string, SlotState>): string =>
  JSON.stringify({ v: 1, slots: Object.fromEntries(states) })
