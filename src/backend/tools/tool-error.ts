/** An agent called a tool in a way that cannot work. The message goes to the agent and tells it what to do instead. */
export class ToolError extends Error {
  override name = 'ToolError'
}
