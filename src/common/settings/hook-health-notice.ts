/*
 * Reads the stored notice about silent hooks and works out what to store when one more adapter
 * falls silent. The stored value is parsed strictly first, so a damaged notice counts as none.
 * Nothing is written here: the caller gets the next value, or undefined for no change.
 */
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, isRecord } from '#common/json/read.ts'

export const hookHealthNoticeKey = 'hooks.healthNotice'

/** Tells the person that the hooks of agents have gone silent. */
export interface HookHealthNotice {
  /** Milliseconds. */
  observedAt: number
  acknowledged: boolean
  adapterIds?: string[]
}

export function parseHookHealthNotice(value: unknown): HookHealthNotice | null {
  if (!isRecord(value)) return null
  const { acknowledged, adapterIds } = value
  const observedAt = finiteNumberOf(value.observedAt)
  if (observedAt === undefined || typeof acknowledged !== 'boolean') return null
  // An empty or mixed list is dropped as a whole, while the notice itself still reads.
  const hasAdapters = Array.isArray(adapterIds) && adapterIds.length > 0 && adapterIds.every(isText)
  return { observedAt, acknowledged, ...(hasAdapters && { adapterIds }) }
}

/** Undefined when the stored notice says it already. */
export function noticeWithSilentAdapter(stored: unknown, adapterId: string, now: number): HookHealthNotice | undefined {
  const notice = parseHookHealthNotice(stored)
  // An acknowledged notice starts over with the new time and this adapter alone; an open one keeps
  // its first time and its list grows.
  if (!notice || notice.acknowledged) return { observedAt: now, acknowledged: false, adapterIds: [adapterId] }
  const { adapterIds = [] } = notice
  return adapterIds.includes(adapterId) ? undefined : { ...notice, adapterIds: [...adapterIds, adapterId] }
}
