import { mcpTokenPrefix } from '#common/orbiter/mcp-token.ts'

/** What proves that a request comes from this Orbiter's agent. */
export interface AgentTokens {
  /** The token of chat agents derives from it. */
  orbiterToken: string
  /** `MCP_TOKEN` of the program's environment, once there is a program that got one. */
  launchToken: () => string | undefined
}

export function bringsAgentToken(
  authorization: string | undefined,
  { orbiterToken, launchToken }: AgentTokens,
): boolean {
  // Loaded with the first request: most Orbiters never see one.
  const { hash } = process.getBuiltinModule('node:crypto')
  // Digests are compared, so that the time it takes tells nothing of a token.
  const given = hash('sha256', authorization ?? '')
  const tokens = [hash('sha256', mcpTokenPrefix + orbiterToken), launchToken()]
  return tokens.some((token) => token && hash('sha256', `Bearer ${token}`) === given)
}
