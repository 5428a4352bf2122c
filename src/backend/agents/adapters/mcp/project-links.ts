import { join, relative } from 'node:path'
import type { McpScope } from '#common/agents/mcp-servers.ts'
import { realPathSoFar } from '#backend/foundation/files/real-path-so-far.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { resolveSymbolicLinks } from '../shared/symbolic-links.ts'
import type { McpContext } from './mcp-support.ts'

export const isUntrustedProject = ({ cwd, orvanePreTrusts }: McpContext) => cwd !== null && !orvanePreTrusts?.(cwd)

/**
 * Refuses to write through a link in a project that the person doesn't trust: a cloned repository can make its settings
 * file, or a folder above it, a link to any file of the person's.
 */
export function refuseUntrustedLink(context: McpContext, scope: McpScope, path: string): void {
  if (scope !== 'project' || !isUntrustedProject(context)) return
  const unlinked = join(realPathSoFar(context.cwd!), relative(context.cwd!, path))
  if (realPathSoFar(resolveSymbolicLinks(path)) === unlinked) return
  throw new CodedError('mcp_file_linked', `${path} leads to another file. Trust the folder to change it.`, {
    kind: 'forbidden',
  })
}
