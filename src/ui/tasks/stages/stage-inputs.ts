/*
 * Gathers what the query cache holds about the work of tasks: correlations with issues and pull
 * requests, the git state of worktrees, and their paths. A plain function walks the tasks with a
 * reader and fills maps that leave out what isn't there; the hook runs it again when the tasks,
 * the repositories or the store's snapshot change, and afterwards tells the store which queries it
 * looked at. Much of the care goes into identity: unchanged worktree states and paths stay the
 * same objects, so that what is derived from them can be kept.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useMemo, useSyncExternalStore } from 'react'
import type { WorktreeSignals } from '#common/git/worktree-summary.ts'
import type { WorktreeEntry } from '#common/git/worktrees.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { WorktreeGitState } from '#common/tasks/completion/evidence.ts'
import type {
  LinkCheckout,
  TaskIssueCorrelation,
  TaskPullRequestCorrelation,
  WorktreeCorrelations,
} from '#common/tasks/correlations.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { queryReadStore, type QueryReader, type QueryReadStore } from '#ui/foundation/cache/query-read-store.ts'

export type StageRepository = Pick<RepoRecord, 'id' | 'path'>

/** All that was read of the work of many tasks. What is missing in a map has not been read yet. */
export interface TaskStageInputs {
  /** What is known of a worktree's branch on its host, by worktree and task: see `correlationKey`. */
  correlations: ReadonlyMap<string, WorktreeCorrelations>
  /** The next three by task id. */
  taskIssueCorrelations: ReadonlyMap<string, TaskIssueCorrelation>
  taskPrCorrelations: ReadonlyMap<string, TaskPullRequestCorrelation>
  taskPrLinkCheckouts: ReadonlyMap<string, readonly LinkCheckout[]>
  /** How each worktree stands in git, by its id. */
  worktreeGit: ReadonlyMap<string, WorktreeGitState>
  /** Tasks of which not all that a host knows is here yet. */
  issuesResolvingByTaskId: ReadonlySet<string>
  prsResolvingByTaskId: ReadonlySet<string>
}

export interface StageInputRead {
  /**
   * Holds an entry in a map only where the cache had an answer; the two resolving sets tell a
   * query under way from one that found nothing.
   */
  inputs: TaskStageInputs
  /** The worktrees' paths by id, as far as the lists of worktrees are here. */
  worktreePaths: ReadonlyMap<string, string>
  /**
   * What the reader gathered in the pass, for the store to watch.
   */
  queryHashes: ReadonlySet<string>
}

/** Tasks can share a worktree, and each asks for its own links too. */
export const correlationKey = (worktreeId: string, taskId: string): string => `${worktreeId} ${taskId}`

/**
 * Worktrees that are marked as gone stay in the summary, but nothing is read for them.
 */
export const liveEntries = ({ worktreeEntries }: TaskSummary) => worktreeEntries.filter(({ goneAt }) => !goneAt)

/**
 * Reads for each live worktree of each task, then for the task's own links. The default stateOf
 * remembers nothing from earlier calls: a caller that reads repeatedly and compares states by
 * identity has to pass one that it keeps.
 */
export function readTaskStageInputs(
  reader: QueryReader,
  tasks: readonly TaskSummary[],
  repositories: readonly StageRepository[],
  stateOf: WorktreeStates = createWorktreeStates(),
): StageInputRead {
  const repoPaths = new Map(repositories.map(({ id, path }) => [id, path]))
  const correlations = new Map<string, WorktreeCorrelations>()
  const taskIssueCorrelations = new Map<string, TaskIssueCorrelation>()
  const taskPrCorrelations = new Map<string, TaskPullRequestCorrelation>()
  const taskPrLinkCheckouts = new Map<string, readonly LinkCheckout[]>()
  const worktreeGit = new Map<string, WorktreeGitState>()
  const worktreePaths = new Map<string, string>()
  const issuesResolvingByTaskId = new Set<string>()
  const prsResolvingByTaskId = new Set<string>()
  // Both are filled by readRepository once per repository in a pass, however many tasks have
  // worktrees there.
  const listed = new Map<string, ReadonlyMap<string, WorktreeEntry>>()
  const defaults = new Map<string, string | null | undefined>()

  function readRepository(repoId: string, path: string): void {
    if (listed.has(repoId)) return
    // A list that isn't here yet counts as empty: its worktrees then get neither a path nor a git
    // state in this pass.
    const worktrees = reader.data<readonly WorktreeEntry[]>(queryKeys.gitWorktrees(path)) ?? []
    listed.set(repoId, new Map(worktrees.map((worktree) => [worktree.id, worktree])))
    const key = queryKeys.gitDefaultBranch(path)
    // Nobody will ever know it where the read has failed.
    defaults.set(repoId, reader.data<string | null>(key) ?? (reader.failed(key) ? null : undefined))
  }

  for (const task of tasks) {
    const { id: taskId, issueLinks, prLinks } = task
    for (const { repoId, worktreeId } of liveEntries(task)) {
      const path = repoPaths.get(repoId)
      // A worktree of a repository that wasn't passed in is left out altogether, and its task
      // isn't marked as resolving on its account.
      if (path === undefined) continue
      const key = queryKeys.worktreeCorrelations(repoId, worktreeId, taskId)
      const found = reader.data<WorktreeCorrelations | null>(key)
      // A null answer or a failed read lands in neither branch, so the task doesn't count as
      // resolving for ever.
      if (found) correlations.set(correlationKey(worktreeId, taskId), found)
      else if (reader.loading(key)) {
        // One answer covers issues and pull requests alike, so while it loads both are open.
        issuesResolvingByTaskId.add(taskId)
        prsResolvingByTaskId.add(taskId)
      }
      // Has to come before the lookup in the next line, which relies on an entry for this
      // repository.
      readRepository(repoId, path)
      const worktree = listed.get(repoId)!.get(worktreeId)
      if (worktree) worktreePaths.set(worktreeId, worktree.path)
      // Signals are stored by path, so they can be looked up only once the list has told where the
      // worktree is.
      const signals = worktree && reader.data<WorktreeSignals>(queryKeys.worktreeSignals(worktree.path))
      if (signals) {
        const upstreamBranch = found?.upstream?.branch ?? null
        // An upstream branch or a default branch that isn't known becomes null; the signals alone
        // are enough for a state.
        worktreeGit.set(worktreeId, stateOf(worktree, signals, upstreamBranch, defaults.get(repoId) ?? null))
      }
    }
    // Without links nothing is asked, which also keeps these queries out of the hashes.
    if (issueLinks.length > 0) {
      const key = queryKeys.taskIssueCorrelations(taskId)
      const found = reader.data<TaskIssueCorrelation | null>(key)
      if (found) taskIssueCorrelations.set(taskId, found)
      else if (reader.loading(key)) issuesResolvingByTaskId.add(taskId)
    }
    if (prLinks.length > 0) {
      const key = queryKeys.taskPrCorrelations(taskId)
      const found = reader.data<TaskPullRequestCorrelation | null>(key)
      if (found) taskPrCorrelations.set(taskId, found)
      else if (reader.loading(key)) prsResolvingByTaskId.add(taskId)
      // Read apart from the correlations: checkouts that are still missing don't mark the task as
      // resolving.
      const checkouts = reader.data<{ links: readonly LinkCheckout[] }>(queryKeys.taskPrLinkCheckouts(taskId))
      if (checkouts) taskPrLinkCheckouts.set(taskId, checkouts.links)
    }
  }
  return {
    inputs: {
      correlations,
      taskIssueCorrelations,
      taskPrCorrelations,
      taskPrLinkCheckouts,
      worktreeGit,
      issuesResolvingByTaskId,
      prsResolvingByTaskId,
    },
    worktreePaths,
    queryHashes: reader.hashes,
  }
}

type WorktreeStates = (
  worktree: WorktreeEntry,
  signals: WorktreeSignals,
  upstreamBranch: string | null,
  defaultBranch: string | null,
) => WorktreeGitState

/** A worktree whose parts are the same keeps the same state, by which rows see that nothing changed. */
export function createWorktreeStates(): WorktreeStates {
  // One entry per worktree id, the latest. The worktree is kept beside its state so that another
  // object from the list makes a new state.
  const states = new Map<string, { worktree: WorktreeEntry; state: WorktreeGitState }>()
  return (worktree, signals, upstreamBranch, defaultBranch) => {
    const { id, branch, isMainWorktree } = worktree
    const known = states.get(id)
    // Compares by identity, not by content: signals that are equal but a new object count as a
    // change.
    if (
      known?.worktree === worktree &&
      known.state.signals === signals &&
      known.state.upstreamBranch === upstreamBranch &&
      known.state.defaultBranch === defaultBranch
    ) {
      return known.state
    }
    const state = { branch, upstreamBranch, defaultBranch, isMainWorktree, signals }
    states.set(id, { worktree, state })
    return state
  }
}

/**
 * Hands back one of the two sets itself when the other is empty, so the result must not be changed
 * by whoever gets it.
 */
const union = <Value>(one: ReadonlySet<Value>, other: ReadonlySet<Value>): ReadonlySet<Value> =>
  other.size === 0 ? one : one.size === 0 ? other : one.union(other)

/**
 * As with union, an input may come back as it is. Where both have a key, the second map's value
 * wins.
 */
const merged = <Key, Value>(one: ReadonlyMap<Key, Value>, other: ReadonlyMap<Key, Value>): ReadonlyMap<Key, Value> =>
  other.size === 0 ? one : one.size === 0 ? other : new Map([...one, ...other])

/**
 * Joins two reads field by field and leaves both as they were. A new field of the inputs has to be
 * joined here too.
 */
export function mergeStageInputReads(one: StageInputRead, other: StageInputRead): StageInputRead {
  const [own, theirs] = [one.inputs, other.inputs]
  return {
    inputs: {
      correlations: merged(own.correlations, theirs.correlations),
      taskIssueCorrelations: merged(own.taskIssueCorrelations, theirs.taskIssueCorrelations),
      taskPrCorrelations: merged(own.taskPrCorrelations, theirs.taskPrCorrelations),
      taskPrLinkCheckouts: merged(own.taskPrLinkCheckouts, theirs.taskPrLinkCheckouts),
      worktreeGit: merged(own.worktreeGit, theirs.worktreeGit),
      issuesResolvingByTaskId: union(own.issuesResolvingByTaskId, theirs.issuesResolvingByTaskId),
      prsResolvingByTaskId: union(own.prsResolvingByTaskId, theirs.prsResolvingByTaskId),
    },
    worktreePaths: merged(one.worktreePaths, other.worktreePaths),
    queryHashes: union(one.queryHashes, other.queryHashes),
  }
}

/** Answers the earlier map for as long as nothing in it is another: what follows from it need not be made anew. */
function keepEqualPaths() {
  let last: StageInputRead['worktreePaths'] = new Map()
  return (paths: StageInputRead['worktreePaths']) => {
    // With equal sizes, finding each new pair in the old map is enough, and the order of the
    // entries doesn't matter. A worktree that moved from one path to another makes the new map the
    // answer.
    const isEqual = paths.size === last.size && [...paths].every(([id, path]) => last.get(id) === path)
    if (!isEqual) last = paths
    return last
  }
}

export const useStoreSnapshot = ({ subscribe, getSnapshot }: QueryReadStore): object =>
  useSyncExternalStore(subscribe, getSnapshot)

/** What is known of the work of all tasks. It reads nothing itself: see `useStageReads`. */
export function useTaskStageInputs(
  tasks: readonly TaskSummary[],
  repositories: readonly StageRepository[],
): Omit<StageInputRead, 'queryHashes'> {
  const store = queryReadStore(useQueryClient())
  const snapshot = useStoreSnapshot(store)
  // Kept across renders, as is the next one: made anew, they would forget the earlier objects and
  // each read would look like a change.
  const stateOf = useMemo(() => createWorktreeStates(), [])
  const steady = useMemo(() => keepEqualPaths(), [])
  const { queryHashes, ...read } = useMemo(() => {
    // A group without tasks is missing from the result, which is why readSome falls back to an
    // empty list. Each group gets a reader of its own, and the two reads are joined afterwards.
    const byState = Object.groupBy(tasks, ({ status }) => (status === 'archived' ? 'archived' : 'current'))
    const readSome = (some: readonly TaskSummary[] = []) =>
      readTaskStageInputs(store.reader(), some, repositories, stateOf)
    // Another snapshot means that one of the answers has changed.
    const all = snapshot && mergeStageInputReads(readSome(byState.current), readSome(byState.archived))
    return { ...all, worktreePaths: steady(all.worktreePaths) }
  }, [tasks, repositories, store, snapshot, stateOf, steady])
  // Runs after the render, since the hashes are known only once the read is done. What watch
  // returns serves as the clean-up before the next set is watched.
  useEffect(() => store.watch(queryHashes), [store, queryHashes])
  return read
}
