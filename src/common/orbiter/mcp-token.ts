/** Followed by the Orbiter's own token, its SHA-256 digest in hex is the token with which the agent reaches the workspace tools. */
export const mcpTokenPrefix = 'orvane-mcp-token:'
