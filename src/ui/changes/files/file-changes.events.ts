/*
 * Answers the back end's `file-changed` event by noting who wrote the file and reading again what
 * the page shows of it. When the change also matters to the worktree's git listings, the matching
 * queries are picked from the cache and refreshed.
 */
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { interestRegistryOf } from '#ui/foundation/client/watch-interest.ts'
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'
import { mayConcernPaths, queryKeysForGitScope } from '#ui/changes/data/git-scopes.ts'
import { createFileChangeApplier } from './disk/file-changes.ts'
import { noteFileWriter } from './disk/file-writers.ts'

/** A file that is shown follows the disk. */
const followFileChanges: EventSlot = ({ client, queryClient, refresh }) => {
  const cache = queryClient.getQueryCache()
  const apply = createFileChangeApplier(queryClient, {
    refresh,
    isWatched: (worktreePath) => interestRegistryOf(client).isHeld(worktreePath),
    onWorktreeChange({ worktreePath, relPath, ignored, listing }) {
      const ignoredKeys = [queryKeys.gitIgnoredEntries(worktreePath), queryKeys.gitFolderHoldsIgnoredRoot(worktreePath)]
      const changedKeys = queryKeysForGitScope(worktreePath, 'working-tree', { workingTree: 'files' })
      // New contents of an ignored file change no listing, so nothing is refreshed; only its
      // coming or going touches the ignored entries.
      const keys = ignored ? (listing ? ignoredKeys : []) : changedKeys
      // A query found under several keys is refreshed once.
      const queries = new Set(keys.flatMap((queryKey) => cache.findAll({ queryKey })))
      for (const query of queries) if (mayConcernPaths(query, [relPath])) refresh(query)
    },
  })
  return {
    'file-changed'({ path, exists, changedBySessionId, gitAnnounced }) {
      noteFileWriter(path, changedBySessionId)
      apply(path, exists, gitAnnounced)
    },
  }
}

export default followFileChanges
