import type { GitServiceParts } from '../service/parts.ts'
import { createDefaultRoots } from './default-roots.ts'
import { createNewRepositories } from './new-repositories.ts'
import { resolveRepositoryRoot, resolveWorktreeRoot } from './repository-root.ts'

/** The git service's operations on repositories that the catalog may not have yet. */
export function createRepositoryOperations(parts: GitServiceParts) {
  const roots = createDefaultRoots(parts)
  return {
    ...roots,
    ...createNewRepositories(parts, roots),
    resolveRepoRoot: (path: string) => resolveRepositoryRoot(parts.lib, path),
    resolveWorktreeRoot: (path: string) => resolveWorktreeRoot(parts.lib, path),
  }
}
