/*
 * Builds what a page sees of a slot from the slot and its entry, and announces it when something
 * visible has changed. `publishEntry` goes over the members of an entry, and `publishSlot`
 * compares the change key of each result with the one it last announced. Members share a snapshot
 * but can show different errors, because a login can fail for one of them alone.
 */
import type { UsageError, UsageResult } from '#common/agents/usage.ts'
import {
  adapterOf,
  hasPlanUsage,
  isCredentialFailure,
  type UsageEntry,
  type UsageSlot,
  type UsageState,
} from './usage-state.ts'

/**
 * Only the step from two to three failures in a row changes the key; a fourth announces nothing
 * new.
 */
const persistentFailureStreak = 3

/**
 * The revision rises with each result built, also for one that is not announced, so gaps between
 * announced revisions are normal.
 */
export function buildResult(state: UsageState, slot: UsageSlot): UsageResult {
  const { scope, entry } = slot
  const { adapterId } = scope
  const hasPlan = hasPlanUsage(state, scope)
  const isChecked = hasPlan && state.isUsageEnabled()
  // Must match the key that `entryKeyOf` builds: `x::native:abc` gives the owner `abc`, and an
  // entry under another kind of key gives null.
  const ownerPrefix = `${adapterId}::native:`
  return {
    adapterId,
    snapshot: hasPlan ? entry.snapshot : null,
    error: isChecked ? shownError(slot) : null,
    readFailureStreak: isChecked ? entry.readFailureStreak : 0,
    loginExpiresAt: isChecked ? slot.loginExpiresAt : null,
    ...(adapterOf(state, scope).observeUsageOwnership && {
      usageOwner: entry.key.startsWith(ownerPrefix) ? entry.key.slice(ownerPrefix.length) : null,
    }),
    epoch: state.epoch,
    revision: ++state.revision,
  }
}

function shownError(slot: UsageSlot): UsageError | null {
  const { entry, credentialError: own } = slot
  const isOtherHealthy = entry.members.values().some((member) => member !== slot && !member.credentialError)
  // Another login of the same person reads for this one until its program renews the token.
  if (isOtherHealthy && own?.code === 'token-expired') return null
  // The slot's own error comes first if another login works or the entry failed over a login too.
  // Otherwise the entry's error, such as a rate limit, is the one shown.
  return own && (isOtherHealthy || isCredentialFailure(entry.error)) ? own : entry.error
}

/** A text of all that a page would notice: a result with the same text is not announced again. */
export const changeKeyOf = ({ snapshot, error, readFailureStreak = 0, loginExpiresAt }: Partial<UsageResult>) =>
  JSON.stringify([
    snapshot?.fetchedAt,
    error?.code,
    error?.credentialSource,
    readFailureStreak >= persistentFailureStreak,
    loginExpiresAt,
  ])

/**
 * Errors are caught here, so one slot that fails doesn't keep `publishEntry` from the others.
 */
export function publishSlot(state: UsageState, slot: UsageSlot, { force = false } = {}): void {
  try {
    const result = buildResult(state, slot)
    const changeKey = changeKeyOf(result)
    if (!force && changeKey === slot.lastEmitted) return
    slot.lastEmitted = changeKey
    state.events.emit('agent-usage-updated', { ...slot.scope, result })
  } catch (err) {
    state.logger.debug('usage emit failed', { adapterId: slot.scope.adapterId, err })
  }
}

export function publishEntry(state: UsageState, { members }: UsageEntry): void {
  for (const slot of members) publishSlot(state, slot)
}
