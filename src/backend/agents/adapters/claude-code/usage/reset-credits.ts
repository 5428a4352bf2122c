/*
 * Reads the service's offer of reset credits into a sorted list that marks which credit can be
 * redeemed now. Grants that are malformed, paused, used up or expired are dropped first, and the
 * rest are ordered before one candidate is chosen. An offer without any remaining grant gives
 * undefined, not an empty list.
 */
import type { UsageSnapshot } from '#common/agents/usage.ts'
import { isPositiveInteger, isText } from '#common/json/checks.ts'
import { isRecord, listOf, recordsOf } from '#common/json/read.ts'

export const isServiceId = (id: unknown): id is string => isText(id) && /^[\w-]{1,128}$/.test(id)

/** Milliseconds of an ISO time or of a number of seconds. */
export function timeOf(value: unknown): number | null {
  // Numbers are taken as seconds, so 90 becomes 90000.
  const time = typeof value === 'number' ? value * 1000 : isText(value) ? Date.parse(value) : NaN
  return Number.isFinite(time) ? time : null
}

export function parseResetCredits(offer: unknown, now: number): UsageSnapshot['resetCredits'] {
  if (!isRecord(offer) || offer.eligible !== true) return undefined
  const exhausted = listOf(offer.exhausted)
  const kept = recordsOf(offer.grants).flatMap((grant) => {
    const { id, resets_left: count } = grant
    const expiresAt = timeOf(grant.ends_at)
    // A grant without a readable end time never expires here. One that ends exactly at `now` is
    // already gone.
    if (!isServiceId(id) || !isPositiveInteger(count) || grant.paused || (expiresAt ?? Infinity) <= now) return []
    const refills = [
      ...new Set([...listOf(grant.clears).filter(isText), ...(grant.gives_back_weekly === true ? ['seven_day'] : [])]),
    ]
    const atLimit = refills.some((window) => exhausted.includes(window))
    return {
      credit: { id, expiresAt, refills, count, needsLimit: grant.use_requires_limit !== false, atLimit },
      isUsable: grant.usable_now === true,
      isBlocked: listOf(grant.blocking).length > 0 || (grant.unavailable_reason ?? null) !== null,
    }
  })
  if (kept.length === 0) return undefined

  const next = offer.next_grant_id
  // The sorts are stable, so the second moves the service's next grant to the front and keeps the
  // rest by earliest expiry. `Number.MAX_VALUE` stands in for no expiry because subtracting two
  // infinities gives NaN.
  const sorted = kept
    .toSorted((a, b) => (a.credit.expiresAt ?? Number.MAX_VALUE) - (b.credit.expiresAt ?? Number.MAX_VALUE))
    .toSorted((a, b) => Number(b.credit.id === next) - Number(a.credit.id === next))
  const isCoolingDown = (timeOf(offer.cooldown_until) ?? 0) > now
  // If the service names a grant that was dropped above, no other takes its place and nothing is
  // redeemable.
  const candidate = isText(next) ? next : sorted.find(({ isUsable }) => isUsable)?.credit.id
  const credits = sorted.map(({ credit, isUsable, isBlocked }) => ({
    ...credit,
    redeemableNow:
      credit.id === candidate && isUsable && !isBlocked && !isCoolingDown && (!credit.needsLimit || credit.atLimit),
  }))
  // The total includes credits that cannot be redeemed yet: counts of 2 and 1 give 3.
  return { availableCount: credits.reduce((sum, { count }) => sum + count, 0), credits }
}
