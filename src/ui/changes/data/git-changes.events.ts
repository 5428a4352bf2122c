/*
 * Keeps the query cache in step with git events, as a slot of the event bridge. Two events bring
 * their data along, which is written straight into the cache; the other two only tell that
 * something changed, and choose the queries to read again. For `git-changed` the way leads from
 * paths and scopes to key prefixes, from those to cached queries, and through `mayConcern` to
 * `refresh`.
 */
import type { Query } from '@tanstack/react-query'
import type { GitChangedEvent } from '#common/git/change-scopes.ts'
import type { WorktreeInspection, WorktreeInventory } from '#common/git/worktree-inventory.ts'
import type { WorktreeEntry } from '#common/git/worktrees.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys, recoveryFamilies } from '#ui/foundation/cache/query-keys.ts'
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'
import { recoveryOf } from '#ui/foundation/events/lost-events.ts'
import { mayConcernPaths, queryKeysForGitScope, type WorkingTreeChange } from './git-scopes.ts'

/** What changes in a checkout, in Orvane or in a terminal, is read again at once. */
const followGitChanges: EventSlot = ({ queryClient, refresh, readAgain }) => {
  const cache = queryClient.getQueryCache()
  return {
    'git-changed'(event) {
      // A given `repoPaths` replaces `repoPath` instead of adding to it: `/a` with `['/b']`
      // touches only `/b`.
      const { repoPath, repoPaths = [repoPath], scopes, origin } = event
      // Whoever watches a worktree's files sends its new counts as well, and sees changes of the index by themselves.
      const change: WorkingTreeChange =
        origin === 'watcher' ? { workingTree: 'files', leaveOutSignals: true } : { workingTree: 'any' }
      const keys = repoPaths.flatMap((path) => scopes.flatMap((scope) => queryKeysForGitScope(path, scope, change)))
      // `findAll` matches by prefix, and scopes overlap in their keys. The set keeps a query that
      // several keys lead to from being refreshed more than once.
      const queries = new Set(keys.flatMap((queryKey) => cache.findAll({ queryKey })))
      for (const query of queries) if (mayConcern(event, query)) refresh(query)
    },
    'worktree-signals-changed'({ worktreePath, signals }) {
      const queryKey = queryKeys.worktreeSignals(worktreePath)
      queryClient.setQueryData(queryKey, signals)
      // A read under way may have started before these counts and would put older ones over them.
      void cancelRead(queryClient, queryKey)
    },
    'worktrees-changed'({ worktrees }) {
      // The first worktree speaks for the whole list. An empty list names no repository, and then
      // no list of worktrees is spared below.
      const repoId = worktrees[0]?.repoId
      readAgain(recoveryOf('worktrees-changed'), ({ queryKey, state }) => {
        if (!recoveryFamilies.gitWorktrees.match(queryKey)) return true
        // A query without data, or with an empty list, can't tell its repository, so it is read
        // again to be sure.
        const [known] = (state.data as readonly WorktreeEntry[] | undefined) ?? []
        return !known || !repoId || known.repoId === repoId
      })
    },
    'worktree-inventory-inspected'(inspection) {
      queryClient.setQueryData<WorktreeInventory>(queryKeys.worktreeInventory(), (inventory) => {
        // Answering undefined leaves the cache untouched, so an inspection never creates an
        // inventory of one entry.
        if (!inventory) return undefined
        const isMeant = ({ worktreeId }: WorktreeInspection) => worktreeId === inspection.worktreeId
        // Fields of the inspection win and the entry's others stay. An unknown `worktreeId`
        // changes no entry.
        const entries = inventory.entries.map((entry) => (isMeant(entry) ? { ...entry, ...inspection } : entry))
        return { ...inventory, entries }
      })
    },
  }
}

/** While an agent writes, the reads of single files that it leaves alone stay as they are. */
const mayConcern = ({ scopes, paths }: GitChangedEvent, query: Query): boolean =>
  !paths || scopes.some((scope) => scope !== 'working-tree') || mayConcernPaths(query, paths)

export default followGitChanges
