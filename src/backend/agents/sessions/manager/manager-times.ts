/** Times that hold for all sessions, in milliseconds. Tests shorten them. */
export interface ManagerTimes {
  /** Changes of the roster within this time are announced together. */
  rosterDelayMs: number
  /** The wait before each retry of a failed turn. There are as many retries as waits. */
  turnRetryWaitsMs: readonly number[]
  /** How long the agent of a turn that was stopped at once gets to write down what it was sent. */
  lateWritesMs: number
  /** How long an agent is left alone that could not tell its plan usage. */
  usageBackOffMs: number
  /** How long a turn may take to end that is cancelled because the session stops. */
  cancelGraceMs: number
  /** How long an Orbiter may take to carry out a forced stop, before it is killed. */
  forcedStopMs: number
  /** The pause between two keys that ask a program in a terminal to quit. `quitWaitMs` is how long it may then take. */
  quitKeyPauseMs: number
  quitWaitMs: number
  /** The pause between two looks for sessions that nobody uses. */
  idleSweepMs: number
  /** The pause between two looks for processes that could not be proven gone. */
  unconfirmedSweepMs: number
  /** How long at most sessions whose agents outlived the last back end are shown as being found again. */
  reattachWaitMs: number
  /** How long an answer waits for the hook of a terminal agent to repeat its question after a restart. */
  heldRequestWaitMs: number
  /** How long an agent may take to end whose Orbiter is gone. */
  agentFollowMs: number
  /** The waits before each try to take up an agent whose output could not be stored. The last one repeats. */
  unsavedWaitsMs: readonly number[]
  /** How long whoever asks for a start waits for an agent that can't start yet. */
  launchPatienceMs: number
  /** The wait before an Orbiter that could not be identified is looked at again. */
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
