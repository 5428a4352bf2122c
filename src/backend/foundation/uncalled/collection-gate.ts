import type { FeatureFlag } from '../flags/feature-flag.ts'

/** Decides whether usage data may be collected, from the last flags that are known to belong to the account. */
export interface CollectionGate {
  collectionAllowed(): boolean
  /** Reports a fresh answer of the account service. Without flags, it only tells which account is signed in. */
  settle(answer: { flags?: FeatureFlag[]; accountId: string | null }): void
  /** True: the credential was replaced. False: the person signed out. */
  credentialChanged(signedIn: boolean): void
}

const collectionFlag = 'usage-collection'

export function createCollectionGate({
  persisted,
  onChange,
}: {
  persisted: { flags: FeatureFlag[] | undefined; accountId: string | null }
  onChange: () => void
}): CollectionGate {
  let { flags, accountId } = persisted
  /** The credential has changed, and it isn't known yet to which account the new one belongs. */
  let pending = false

  function change(next: { flags: FeatureFlag[] | undefined; accountId: string | null; pending: boolean }) {
    ;({ flags, accountId, pending } = next)
    onChange()
  }

  return {
    // Nobody is asked for data before the service said that it is wanted.
    collectionAllowed: () => flags?.some(({ key, enabled }) => key === collectionFlag && enabled) ?? false,
    settle(answer) {
      if (answer.flags) change({ flags: answer.flags, accountId: answer.accountId, pending: false })
      else if (answer.accountId === null) return
      else if (accountId === answer.accountId) change({ flags, accountId, pending: false })
      else if (accountId !== null) change({ flags: undefined, accountId: answer.accountId, pending: false })
      else if (!pending) accountId = answer.accountId
    },
    credentialChanged(signedIn) {
      if (signedIn) change({ flags, accountId, pending: true })
      else change({ flags: undefined, accountId: null, pending: false })
    },
  }
}
