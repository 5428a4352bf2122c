import type { HiddenScopes } from './visibility-matcher.ts'

/** Proves that a change was made to the scopes that are in force, and not to those of another run or account. */
export interface VisibilityHolder {
  instanceId: string
  /** Counts the accounts, from 1: rises when the account changes. */
  generation: number
}

export interface VisibilitySnapshot extends VisibilityHolder {
  /** Rises with every change, so that a page can order answers and events. */
  revision: number
  /** `hidden` is empty, and can't be saved, unless it is `ready`. */
  status: 'waiting' | 'ready' | 'failed'
  hidden: HiddenScopes
}
