/**
 * All that is known of one launch before it begins. Each fact says by itself that it isn't known yet, or can't be told now,
 * so that nobody takes that for "none": a person's code goes to the agent, account and address that they chose, or nowhere.
 */
export interface LaunchReadiness {
  program: { is: 'found'; path: string } | { is: 'missing' } | { is: 'pending' }
  /** What the person's login shell exports. */
  environment: { is: 'told' } | { is: 'pending' } | { is: 'failed'; reason: string }
  /** The keys, addresses and variables that were entered for it. */
  secrets: { is: 'open' } | { is: 'locked'; names: readonly string[] } | { is: 'lost'; names: readonly string[] }
  account: { is: 'own' } | { is: 'named'; accountId: string } | { is: 'gone'; accountId: string }
  signIn: { is: 'yes' } | { is: 'no' } | { is: 'unknown'; reason: string }
}

/** A start that nobody watches waits for what may still come, refuses the rest, and says why. A person is asked. */
export type LaunchVerdict =
  | { is: 'ready' }
  | { is: 'wait'; for: keyof LaunchReadiness; reason: string }
  | { is: 'refuse'; because: keyof LaunchReadiness; reason: string }
