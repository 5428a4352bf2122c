import { createHash } from 'node:crypto'
import { mcpTokenPrefix } from '#common/orbiter/mcp-token.ts'

/** The token with which the agent of a chat reaches the workspace tools through its Orbiter. */
export const mcpTokenOfChat = (bearerToken: string): string =>
  createHash('sha256').update(mcpTokenPrefix).update(bearerToken).digest('hex')
