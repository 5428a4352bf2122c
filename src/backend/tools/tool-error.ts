/**
 * Thrown when an agent called a tool in a way that can't work. The message goes to the agent and tells it what to do
 * instead.
 */
export class ToolError extends Error {
  override name = 'ToolError'
  /** Names the kind of refusal in the call's report. */
  readonly code: string | undefined

  constructor(message: string, code?: string) {
    super(message)
    this.code = code
  }
}
