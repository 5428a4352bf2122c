/** Times that hold for all sessions, in milliseconds. Tests shorten them. */
export interface ManagerTimes {
  /** Changes of the roster within this time are announced together. */
  rosterDelayMs: number
  /** Before each retry of a failed turn. There are as many retries as waits. */
  turnRetryWaitsMs: readonly number[]
  /** After a turn that was stopped at once, for its agent to write down what it was sent. */
  lateWritesMs: number
  /** An agent that could not tell its plan usage is not asked again for so long. */
  usageBackOffMs: number
  /** For a turn that is cancelled because the session stops. */
  cancelGraceMs: number
  /** For an Orbiter to carry out a forced stop, before it is killed. */
  forcedStopMs: number
  /** Between two keys that ask a program in a terminal to quit, and for it to do so. */
  quitKeyPauseMs: number
  quitWaitMs: number
  /** Between two looks for sessions that nobody uses. */
  idleSweepMs: number
  /** Between two looks for processes that could not be proven gone. */
  unconfirmedSweepMs: number
  /** As long as this, sessions whose agents outlived the last back end are shown as being found again. */
  reattachWaitMs: number
  /** How long an answer waits for the hook of a terminal agent to repeat its question after a restart. */
  heldRequestWaitMs: number
  /** For an agent whose Orbiter is gone to end as well. */
  agentFollowMs: number
  /** Before each try to take up an agent whose output could not be stored. The last wait repeats. */
  unsavedWaitsMs: readonly number[]
  /** Whoever asks for a start stays so long for an agent that can't start yet. */
  launchPatienceMs: number
  /** Before an Orbiter that could not be identified is looked at again. */
  identityRecheckMs: number
}

export const defaultManagerTimes: ManagerTimes = {
  rosterDelayMs: 50,
  turnRetryWaitsMs: [15_000, 30_000, 60_000, 120_000, 300_000, 600_000, 900_000, 1_800_000],
  lateWritesMs: 5000,
  usageBackOffMs: 300_000,
  cancelGraceMs: 3000,
  forcedStopMs: 3000,
  quitKeyPauseMs: 150,
  quitWaitMs: 5000,
  idleSweepMs: 60_000,
  unconfirmedSweepMs: 30_000,
  reattachWaitMs: 60_000,
  heldRequestWaitMs: 10_000,
  agentFollowMs: 2000,
  unsavedWaitsMs: [500, 1000, 2000, 4000, 8000, 15_000],
  launchPatienceMs: 10_000,
  identityRecheckMs: 30_000,
}
