/** A command that a person ran out of a conversation, in the folder of its session. */
export interface SnippetRun {
  id: string
  sessionId: string
  command: string
  /** The end of what it has written, to either stream. */
  output: string
  /** When the command was started, in milliseconds since the epoch. */
  startedAt: number
  /** Missing while it runs. */
  end?: SnippetRunEnd
}

export interface SnippetRunEnd {
  /** When it ended, in milliseconds since the epoch. */
  at: number
  exitCode: number
  /** Why it could not run, or what ended it. */
  error?: string
  /** The person has ended it. */
  stopped?: true
}
