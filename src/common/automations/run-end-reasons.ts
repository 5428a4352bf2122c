/** Why a run ended before its work was done. The automation service keeps the text, so pages find the code by it. */
export const runEndReasons = {
  runStopped: 'this run was stopped before it began',
  turnStopped: "the agent's turn was stopped",
  priorRun: 'an earlier run for this item is still working',
  priorScheduleRun: "the schedule's last run is still working",
  claimResponseLost: 'Orvane lost the answer to its claim of this run',
  sessionErrored: 'the agent session failed',
  stoppedBeforeProcessing: 'Orvane stopped before it launched this run',
  taskGone: "the run's task was archived or deleted",
  sessionEnded: "the agent session ended before finishing this automation's turn",
  usageLimit: 'the agent reached its usage limit',
  launchFailed: 'the launch failed',
  shutdown: 'Orvane was shutting down',
  accountChanged: 'the signed-in account changed',
  launchNotRecorded: 'Orvane could not record the launch',
} as const

export type RunEndReason = keyof typeof runEndReasons

/** The reason that a stored text stands for. Undefined for a text that is an error's own. */
export const findRunEndReason = (text: string): RunEndReason | undefined =>
  (Object.keys(runEndReasons) as RunEndReason[]).find((code) => runEndReasons[code] === text)
