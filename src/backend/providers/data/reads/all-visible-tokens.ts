import type { AllVisibleToken } from '#common/providers/read-health.ts'

/** Orders the reads of the all-visible issue list against its drops. */
export function createAllVisibleTokens(announce: (dropToken: AllVisibleToken) => void) {
  let token: AllVisibleToken = Date.now()
  let announced = token

  return {
    /** What a read that begins now carries. It changes with every drop. */
    current: () => token,
    /** The last drop that pages were told of. */
    announced: () => announced,
    /** Unless it is announced, whoever asked for the drop hands the token to the page. */
    drop({ announces }: { announces: boolean }): AllVisibleToken {
      token = Math.max(token + 1, Date.now())
      if (announces) announce((announced = token))
      return token
    },
  }
}
