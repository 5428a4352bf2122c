/** What has to be known before an agent may start. `turn`: one that starts by itself waits until there is room for it. */
export type LaunchFact = 'account' | 'environment' | 'secrets' | 'program' | 'signIn' | 'turn'

/** Something that keeps an agent from starting. The reason is a sentence for the person. */
export interface LaunchObstacle {
  fact: LaunchFact
  reason: string
  /** The fact becomes known by itself, and trying again would not hurry it. */
  isUnderWay?: true
}

/** Variables that were stored for an agent and can't be opened: for now, or for good. */
export type ClosedSecrets = { is: 'locked'; names: readonly string[] } | { is: 'lost'; names: readonly string[] }

/** `again`: look once more, and let a locked keyring ask. `without-environment`: do without what the login shell exports. */
export const launchWaitAnswers = ['again', 'without-environment'] as const
export type LaunchWaitAnswer = (typeof launchWaitAnswers)[number]
