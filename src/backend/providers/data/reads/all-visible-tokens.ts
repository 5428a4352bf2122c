import type { AllVisibleToken } from '#common/providers/read-health.ts'

/** Numbers the reads of the all-visible issue list, so that pages ignore those from before the list was dropped. */
export function createAllVisibleTokens(announce: (dropToken: AllVisibleToken) => void) {
  let token: AllVisibleToken = Date.now()
  let announced = token

  return {
    /** The token that a read gets which begins now. It changes each time the list is dropped. */
    current: () => token,
    /** The token of the last drop that was announced to pages. */
    announced: () => announced,
    /** Drops the list. When that isn't announced, the caller must pass the new token to the page. */
    drop({ announces }: { announces: boolean }): AllVisibleToken {
      token = Math.max(token + 1, Date.now())
      if (announces) announce((announced = token))
      return token
    },
  }
}
