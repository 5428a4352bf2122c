/*
 * Keeps the two maps of slots and entries, and decides which slots share an entry. The key from
 * `entryKeyOf` settles that: equal keys mean one entry, with one snapshot and one fetch.
 * `readOwnership` stores whose login a slot holds, and `resolveSlot` compares the resulting key
 * with the present one and calls `moveSlot` if they differ. An entry lives as long as it has a
 * member.
 */
import type { UsageScope } from '#common/agents/usage.ts'
import { accountSlotOf } from '../accounts.ts'
import { TokenExpiredRecovery } from './token-expired-recovery.ts'
import { changeKeyOf, publishSlot } from './usage-results.ts'
import {
  adapterOf,
  isRegistered,
  type OwnershipRead,
  type UsageEntry,
  type UsageSlot,
  type UsageState,
} from './usage-state.ts'
import { schedulePoll, startPoll, stopTimers } from './usage-timers.ts'

export const slotKeyOf = ({ adapterId, accountId }: UsageScope) => accountSlotOf(adapterId, accountId)

/**
 * For adapter `x` and account `b` the key is `x::native:o` with a known owner `o`, `x::id:i` with
 * an identity `i`, and otherwise `x::slot:b`, which no other account shares. While usage is off,
 * the login isn't read at all.
 */
function entryKeyOf(state: UsageState, scope: UsageScope, ownership: string | null): string {
  const { adapterId, accountId } = scope
  const ownKey = `${adapterId}::slot:${accountId ?? ''}`
  if (!state.isUsageEnabled()) return ownKey
  const { observeUsageOwnership, readUsageIdentity } = adapterOf(state, scope)
  if (observeUsageOwnership) return ownership ? `${adapterId}::native:${ownership}` : ownKey
  try {
    const identity = readUsageIdentity?.(state.resolveEnv(scope), { accountId })
    return identity ? `${adapterId}::id:${identity}` : ownKey
  } catch (err) {
    state.logger.debug('usage identity read failed', { adapterId, err })
    return ownKey
  }
}

const entryOf = ({ entries }: UsageState, key: string, adapterId: string): UsageEntry =>
  entries.getOrInsertComputed(key, () => ({
    key,
    adapterId,
    members: new Set(),
    snapshot: null,
    error: null,
    timers: {},
    rateLimitStreak: 0,
    readFailureStreak: 0,
    tokenExpiredRecovery: new TokenExpiredRecovery(),
    observedSpent: new Map(),
    observedWindowAt: new Map(),
    pendingLimitSignal: false,
    limitSignal: false,
    reportedReadFailures: new Set(),
    activeUsageResets: new Set(),
  }))

/**
 * Gives the same object for a scope until the slot is removed; `isRegistered` relies on that. A
 * new slot of an agent with ownership starts under its own key until `readOwnership` has an
 * answer.
 */
export function slotOf(state: UsageState, { adapterId, accountId }: UsageScope): UsageSlot {
  const scope = { adapterId, accountId }
  const key = slotKeyOf(scope)
  const known = state.slots.get(key)
  if (known) return known
  const slot: UsageSlot = {
    scope,
    key,
    entry: entryOf(state, entryKeyOf(state, scope, null), adapterId),
    subscribers: new Set(),
    credentialError: null,
    credentialGeneration: 0,
    lastOnDemandAt: null,
    loginExpiresAt: null,
    lastEmitted: changeKeyOf({}),
    ownership: null,
  }
  state.slots.set(key, slot)
  slot.entry.members.add(slot)
  // `lastEmitted` starts as the key of an empty result, so this announces something only if the
  // entry already has something to show.
  publishSlot(state, slot)
  return slot
}

/** Takes a slot out of its entry, which goes with its last slot. */
export function detachSlot(state: UsageState, slot: UsageSlot): void {
  const { entry } = slot
  entry.members.delete(slot)
  // The entry lives on, but the slot that left may have been its last with subscribers, so the
  // poll is set anew.
  if (entry.members.size > 0) return schedulePoll(state, entry)
  stopTimers(entry)
  state.entries.delete(entry.key)
}

/**
 * The higher generation makes `fetchFor` and `readOwnership` drop what they began under the old
 * login. The manual gap is lifted too, so the new login can be read at once.
 */
export function markCredentialChanged(slot: UsageSlot): void {
  slot.credentialGeneration++
  slot.credentialError = null
  slot.lastOnDemandAt = null
}

/** Attaches the slot to the entry of whoever it is signed in as now. */
export function moveSlot(
  state: UsageState,
  slot: UsageSlot,
  key = entryKeyOf(state, slot.scope, slot.ownership),
): void {
  markCredentialChanged(slot)
  // Must come before `slot.entry` is set, since it works on the old entry. With an unchanged key
  // and no other member, the entry is deleted and made anew, so its snapshot is lost.
  detachSlot(state, slot)
  slot.entry = entryOf(state, key, slot.scope.adapterId)
  slot.entry.members.add(slot)
  if (slot.subscribers.size > 0) startPoll(state, slot.entry)
  // Forced because the new entry can give the same change key although it belongs to somebody
  // else.
  publishSlot(state, slot, { force: true })
}

/** Moves the slot if it belongs to another entry now. Answers whether it has moved. */
export function resolveSlot(state: UsageState, slot: UsageSlot): boolean {
  // While usage is off the key stays as it is, so slots don't move.
  const key = state.isUsageEnabled() ? entryKeyOf(state, slot.scope, slot.ownership) : slot.entry.key
  if (key === slot.entry.key) return false
  state.onScopeEntryChanged(slot.scope)
  moveSlot(state, slot, key)
  return true
}

export function forgetOwnership(slot: UsageSlot): void {
  // Wakes whoever waits in `readOwnership`; with no newer read to follow, they get false.
  slot.latestOwnershipRead?.superseded.resolve(undefined)
  slot.latestOwnershipRead = undefined
  slot.ownership = null
}

/** Finds out whose usage the slot reads. False when its login changed meanwhile, so that the answer is of no use. */
export async function readOwnership(state: UsageState, slot: UsageSlot): Promise<boolean> {
  const { scope } = slot
  const { observeUsageOwnership } = adapterOf(state, scope)
  if (!observeUsageOwnership || !state.isUsageEnabled()) return true
  if (!isRegistered(state, slot)) return false
  // The async wrapper turns an error thrown at once into a rejection, so both kinds end as null,
  // an unknown owner.
  const answer = (async () => observeUsageOwnership(state.resolveEnv(scope), scope))().catch((err: unknown) => {
    state.logger.debug('usage ownership read failed', { adapterId: scope.adapterId, err })
    return null
  })
  // Callers of the older read wake up, find the new one below and wait for that.
  slot.latestOwnershipRead?.superseded.resolve(undefined)
  slot.latestOwnershipRead = {
    generation: slot.credentialGeneration,
    answer,
    superseded: Promise.withResolvers(),
    isApplied: false,
  }

  // Only the newest read applies, and whoever began an older one waits for that.
  for (let read: OwnershipRead | undefined; (read = slot.latestOwnershipRead);) {
    const ownership = await Promise.race([read.answer, read.superseded.promise])
    if (!isRegistered(state, slot)) return false
    if (slot.latestOwnershipRead !== read) continue
    // Stands before the generation check on purpose: the first waiter may move the slot in
    // `resolveSlot`, which raises the generation, and the others would then wrongly answer false.
    if (read.isApplied) return true
    if (ownership === undefined || read.generation !== slot.credentialGeneration) return false
    read.isApplied = true
    slot.ownership = ownership
    resolveSlot(state, slot)
    return true
  }
  return false
}
