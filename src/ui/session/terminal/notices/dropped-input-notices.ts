import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import type { DroppedInputReason } from '../channel/dropped-input.ts'

export interface DroppedInputNotice {
  /** The id of the session or terminal that the notice is about. */
  key: string
  reason: DroppedInputReason
  /** A new number for each notice, so that the same reason is shown again. */
  id: number
}

const notices = createPageValue<ReadonlyMap<string, DroppedInputNotice>>(new Map())
let lastId = 0

export const publishDroppedInput = (key: string, reason: DroppedInputReason): void =>
  notices.set(new Map(notices.read()).set(key, { key, reason, id: (lastId += 1) }))

export function dismissDroppedInput(key: string): void {
  const others = new Map(notices.read())
  if (others.delete(key)) notices.set(others)
}

export const useDroppedInputNotice = (key: string): DroppedInputNotice | undefined => usePageValue(notices).get(key)
