import type { GitLibrary } from '../library/git-library.ts'
import { readRefTips, scopesChangedBetween, type CheckoutState } from './checkout-state.ts'
import type { WatchedCheckout } from './watched-checkout.ts'

const maxRemembered = 256
const maxEvicted = 4096

/** What checkouts were when their watch ended, so that the next watch can announce what happened in between. */
export function createRememberedStates(lib: GitLibrary) {
  /** The states by checkout key, the oldest first. */
  const states = new Map<string, Promise<CheckoutState>>()
  const evicted = new Set<string>()

  // The engine's cache shares one read of the refs among the worktrees of a repository.
  async function readState(checkout: WatchedCheckout): Promise<CheckoutState> {
    const { branch, path } = checkout
    const refTips = lib.isPathTrusted(path) ? readRefTips(lib.forRepo(path)).catch(() => undefined) : undefined
    return { branch, headFile: await checkout.readHeadFile(), refTips: await refTips }
  }

  return {
    /** Before the checkout is closed. */
    remember(key: string, checkout: WatchedCheckout): void {
      if (!checkout.isAttached || evicted.has(key)) return
      // One that was not compared yet is still the last that pages heard of.
      const state = states.get(key) ?? readState(checkout)
      states.delete(key)
      states.set(key, state)
      for (const oldest of states.keys()) if (states.size > maxRemembered && states.delete(oldest)) evicted.add(oldest)
      for (const oldest of evicted) if (evicted.size > maxEvicted) evicted.delete(oldest)
    },

    /** After the checkout was attached. */
    async announceMissed(key: string, checkout: WatchedCheckout): Promise<void> {
      const remembered = states.get(key)
      const both = remembered && (await Promise.all([remembered, readState(checkout)]))
      if (checkout.closed) return
      states.delete(key)
      if (evicted.delete(key)) checkout.announce(['all'])
      else if (both) checkout.announce(scopesChangedBetween(...both, checkout.relevantRefs))
    },
  }
}
