/*
 * Keeps usage slots attached to the right account entry when credentials change, and records on
 * each slot when its login expires. Two paths feed it: sign-in events, which act on a slot at once
 * and read its expiry shortly after, and a periodic sweep that resolves the slots again, reads
 * expiries and drops slots of accounts no longer listed. Both paths share the map of newest reads,
 * so that a slow read cannot overwrite the answer of a later one.
 */
import type { AdapterAuthChange } from '#common/agents/sign-in.ts'
import type { UsageScope } from '#common/agents/usage.ts'
import { dropBackOff } from './usage-refresh.ts'
import { publishSlot } from './usage-results.ts'
import {
  detachSlot,
  forgetOwnership,
  markCredentialChanged,
  moveSlot,
  resolveSlot,
  slotKeyOf,
  slotOf,
} from './usage-slots.ts'
import { adapterOf, type UsageSlot, type UsageState } from './usage-state.ts'

const sweepDelayMs = 30_000
const sweepPeriodMs = 3_600_000
const rereadDelayMs = 250

/** Moves an account to another entry, because the sign-in service has found another owner than the slot knows. */
export function retireUsageForIdentityChange(state: UsageState, scope: UsageScope, ownership: string | null): void {
  const slot = state.slots.get(slotKeyOf(scope))
  // A slot with no known owner stays where it is: there is nothing to contradict. With a known
  // owner, a null `ownership` counts as a change.
  if (!slot?.ownership || slot.ownership === ownership) return
  state.onScopeEntryChanged(scope)
  forgetOwnership(slot)
  moveSlot(state, slot)
}

function takeSignInChange(state: UsageState, slot: UsageSlot, authenticated: boolean | undefined): void {
  markCredentialChanged(slot)
  if (adapterOf(state, slot.scope).observeUsageOwnership) {
    forgetOwnership(slot)
    moveSlot(state, slot)
  }
  const hasMoved = resolveSlot(state, slot)
  // Taken only after the moves above, which may have given the slot another entry.
  const { entry } = slot
  entry.lastDirectSnapshotAt = undefined
  if (authenticated) dropBackOff(state, entry)
  // A sign-in refreshes even with no subscribers; any other change does so only if the slot moved
  // and somebody is watching it.
  if (authenticated || (hasMoved && slot.subscribers.size > 0)) {
    void state.refresh(entry, { slot, ...(authenticated && { trigger: 'auth-refresh' }) })
  }
}

/** Moves each slot when somebody else signs in, and reads when logins expire. The result stops that. */
export function followLogins(state: UsageState): () => void {
  const { slots, logger, events } = state
  const newestReads = new Map<string, object>()
  const rereadTimers = new Map<string, NodeJS.Timeout>()
  const isOn = () => !state.isDisposed && state.isUsageEnabled()
  let sweepTimer: NodeJS.Timeout | undefined

  async function readLoginExpiry(scope: UsageScope): Promise<void> {
    const [key, read] = [slotKeyOf(scope), {}]
    // The fresh object marks this read as the newest for the key. An earlier read still waiting
    // then finds another object and drops its answer.
    newestReads.set(key, read)
    let expiresAt: number | null | undefined
    try {
      expiresAt = await adapterOf(state, scope).resolveLoginExpiry?.(state.resolveEnv(scope), Date.now())
    } catch (err) {
      logger.debug('login expiry resolve failed', { adapterId: scope.adapterId, err })
    }
    // Undefined means no answer, from a failure or an adapter that can't tell, and keeps the old
    // expiry. Null is an answer and gets stored.
    if (state.isDisposed || newestReads.get(key) !== read || expiresAt === undefined) return
    try {
      const slot = slotOf(state, scope)
      slot.loginExpiresAt = expiresAt
      publishSlot(state, slot)
    } catch (err) {
      logger.debug('login expiry emit failed', { adapterId: scope.adapterId, err })
    }
  }

  function prune(adapterId: string, accountIds: readonly string[]): void {
    for (const slot of slots.values()) {
      const { scope, subscribers, entry } = slot
      if (scope.adapterId !== adapterId || scope.accountId === null || accountIds.includes(scope.accountId)) continue
      if (subscribers.size > 0 || entry.pendingLimitSignal) continue
      slots.delete(slot.key)
      forgetOwnership(slot)
      // A read still in flight for this slot no longer finds its mark, so it won't publish for the
      // removed account.
      newestReads.delete(slot.key)
      detachSlot(state, slot)
    }
  }

  async function sweep(): Promise<void> {
    if (!isOn()) return
    for (const slot of slots.values()) resolveSlot(state, slot)
    for (const { id: adapterId, resolveLoginExpiry, supportsMultiAccount } of state.getAdapterMap().values()) {
      if (!resolveLoginExpiry) continue
      const accountIds = supportsMultiAccount ? state.listAccountIds(adapterId) : []
      for (const accountId of [null, ...accountIds]) {
        await readLoginExpiry({ adapterId, accountId })
        // Usage may have been switched off during the read, so this is asked again after every
        // account.
        if (!isOn()) return
      }
      prune(adapterId, accountIds)
    }
  }

  function scheduleSweep(delayMs: number): void {
    // The next timer is set only once this sweep has ended, even by failing, so timed sweeps don't
    // overlap. While usage is off the sweep does nothing, but the timer goes on, so it resumes
    // later.
    const run = () =>
      void sweep()
        .catch((err: unknown) => logger.debug('login expiry sweep failed', { err }))
        .then(() => scheduleSweep(sweepPeriodMs))
    if (!state.isDisposed) sweepTimer = setTimeout(run, delayMs).unref()
  }

  function onAuthChanged({ adapterId, accountId, authenticated }: AdapterAuthChange): void {
    const scope = { adapterId, accountId }
    const key = slotKeyOf(scope)
    const slot = slots.get(key)
    if (authenticated) state.credentialChangedAt.set(key, Date.now())
    if (slot && isOn()) takeSignInChange(state, slot, authenticated)
    // An account that now pays by use has no plan to show.
    if (slot) publishSlot(state, slot)
    if (!isOn() || !adapterOf(state, scope).resolveLoginExpiry) return
    // A burst of changes leads to one read: events at 0 and 100 ms give a single read at about 350
    // ms.
    clearTimeout(rereadTimers.get(key))
    const reread = () => {
      rereadTimers.delete(key)
      if (isOn()) readLoginExpiry(scope).catch((err: unknown) => logger.debug('login expiry re-read failed', { err }))
    }
    rereadTimers.set(key, setTimeout(reread, rereadDelayMs).unref())
  }

  events.on('adapter-auth-changed', onAuthChanged)
  const adapters = [...state.getAdapterMap().values()]
  if (adapters.some((adapter) => adapter.resolveLoginExpiry ?? adapter.readUsageIdentity)) scheduleSweep(sweepDelayMs)
  return () => {
    events.off('adapter-auth-changed', onAuthChanged)
    for (const timer of [sweepTimer, ...rereadTimers.values()]) clearTimeout(timer)
  }
}
