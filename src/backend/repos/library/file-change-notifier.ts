/*
 * Collects file writes for each repository and reports them as one change when the debouncer
 * emits. Each notify widens the scope of the pending burst and adds its paths; emitting takes the
 * burst out, so the next write starts a new one.
 */
import type { GitChangedEvent } from '#common/git/change-scopes.ts'
import { broaderScope, scopeOfFilePath, type FileScope } from './change-scopes.ts'
import { createKeyedDebouncer } from './keyed-debouncer.ts'

export interface FileChangeNotifier {
  notify(repoPath: string, path: string, oldPath?: string): void
  /** Drops what is pending. */
  dispose(): void
}

const maxListedPaths = 200

/** Folds a burst of file writes into one change for each repository. */
export function createFileChangeNotifier(
  callback: (change: Pick<GitChangedEvent, 'repoPath' | 'scopes' | 'paths'>) => void,
): FileChangeNotifier {
  const pending = new Map<string, { scope: FileScope; paths?: Set<string> }>()
  const debouncer = createKeyedDebouncer({
    emit(repoPath) {
      const { scope, paths } = pending.get(repoPath)!
      // Removed before the callback runs, so a write that the callback causes opens a new burst.
      pending.delete(repoPath)
      callback({ repoPath, scopes: [scope], ...(paths && { paths: [...paths] }) })
    },
  })

  return {
    notify(repoPath, path, oldPath) {
      const burst = pending.getOrInsert(repoPath, { scope: 'working-tree', paths: new Set() })
      for (const written of oldPath === undefined ? [path] : [path, oldPath]) {
        burst.scope = broaderScope(burst.scope, scopeOfFilePath(written))
        burst.paths?.add(written)
      }
      // Once dropped, the list stays away for the rest of the burst, and the change goes out
      // without paths. The 201st distinct path causes this, as does a write inside .git.
      if (burst.scope === 'all' || (burst.paths?.size ?? 0) > maxListedPaths) delete burst.paths
      debouncer.notify(repoPath)
    },
    dispose() {
      // The debouncer stops first, since its emit expects to find a pending burst.
      debouncer.dispose()
      pending.clear()
    },
  }
}
