export interface StrategySwitchRefusal {
  reason: 'history-missing' | 'launch-failed' | 'no-task' | 'unsupported'
  detail?: string
}

/** What the user reads when a session cannot go on as a chat or in a terminal. */
export function strategySwitchMessage({ reason, detail }: StrategySwitchRefusal): string {
  switch (reason) {
    case 'history-missing':
      return "This conversation's history was not found."
    case 'launch-failed':
      return detail || 'The session stayed as it was.'
    case 'no-task':
      return 'Switching to CLI mode requires a task; open the session from a task.'
    case 'unsupported':
      return detail
        ? `Adapter does not support strategy switching: ${detail}`
        : 'Adapter does not support strategy switching.'
  }
}
