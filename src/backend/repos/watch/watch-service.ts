/*
 * Keeps one record for each normalized repository path, with a session that holds two debounced
 * streams, and lets callers share it through handles. The first subscriber of a stream starts its
 * watcher, and the last one to leave stops it. Worktrees with the same common git directory share
 * one watch group. A change that a watcher sees goes first to `onChangeSeen`, then into the
 * session's pending batch, and after the debounce to the service's emitter and the session's
 * subscribers.
 */
import { Emitter } from '#backend/foundation/events/emitter.ts'
import type { RepositoryChange } from '#backend/git/cache/changes.ts'
import { normalizePath } from '#backend/git/paths.ts'
import { commonGitDirOf, type GitDir } from '#backend/git/process/git-dir-files.ts'
import { GitDirPoller, type PollingOptions } from './git-dir-poller.ts'
import type { ChangeDetails, RepositoryChangeEvent } from './watch-events.ts'
import { WatchGroup } from './watch-group.ts'
import { RepositoryWatchSession } from './watch-session.ts'
import { WorkingTreeWatcher, type WorkingTreeSources } from './working-tree-watcher.ts'

export interface WatchServiceOptions extends WorkingTreeSources {
  polling: PollingOptions
  getIgnoredWorktreeRoots(repoPath: string): Promise<readonly string[]>
  getIgnoredWorktreeFolders(): readonly string[]
  /**
   * At once, ahead of the debounced streams, which may hold a change for ever: the caches must not wait for them.
   * `repeated`: it was just called with the same change for another worktree of the repository.
   */
  onChangeSeen(repoPath: string, kinds: readonly RepositoryChange[], repeated: boolean): void
  defaultRepoDelayMs?: number
  defaultRepoMaxWaitMs?: number
  defaultWorkingTreeDelayMs?: number
  defaultWorkingTreeMaxWaitMs?: number
}

export interface WatchHooks {
  onFetchHeadChanged?(repoPath: string): void
  onIgnoresChanged?(repoPath: string): void
}

export interface WatchHandle {
  session: RepositoryWatchSession
  dispose(): void
}

/**
 * `polling` stands for a watcher that reports itself unwatchable. A group that is merely starting
 * polls too, yet still counts as `events`.
 */
export type WatchMode = 'events' | 'polling'

/**
 * Lives as long as somebody holds a handle, while its two watchers come and go with the
 * subscribers.
 */
interface WatchRecord {
  session: RepositoryWatchSession
  gitDir: GitDir
  /** One for each handle. */
  holders: Set<{ hooks: WatchHooks | undefined }>
  watchMode: WatchMode
  /** While the repository stream has subscribers. */
  group?: WatchGroup
  /** While the working-tree stream has. */
  workingTree?: WorkingTreeWatcher
}

/** Tells, without running git, when a repository changed. Watchers exist only while a stream has subscribers. */
export class RepositoryWatchService {
  readonly #options: WatchServiceOptions
  readonly #poller: GitDirPoller
  readonly #sessionMap = new Map<string, WatchRecord>()
  /**
   * By common git directory, so that a main worktree and its linked ones find the same group.
   */
  readonly #watchGroups = new Map<string, WatchGroup>()
  readonly #repositoryChanged = new Emitter<RepositoryChangeEvent>()
  readonly #workingTreeChanged = new Emitter<string>()
  readonly #fetchHeadChanged = new Emitter<string>()
  readonly #watchModeChanged = new Emitter<{ repoPath: string; mode: WatchMode }>()
  readonly #repoWatchedChanged = new Emitter<{ repoPath: string; watched: boolean }>()
  readonly onDidChangeRepository = this.#repositoryChanged.event
  readonly onDidChangeWorkingTree = this.#workingTreeChanged.event
  readonly onDidChangeFetchHead = this.#fetchHeadChanged.event
  readonly onDidChangeWatchMode = this.#watchModeChanged.event
  readonly onDidChangeRepoWatched = this.#repoWatchedChanged.event
  /**
   * Remembered here as well as in the sessions, because a session created during a suspension has
   * to start suspended.
   */
  #suspended = false
  #disposed = false

  constructor(options: WatchServiceOptions) {
    this.#options = options
    this.#poller = new GitDirPoller(options.polling)
  }

  /** Nothing once the service is disposed. */
  watch(path: string, gitDir: GitDir, hooks?: WatchHooks): WatchHandle | undefined {
    if (this.#disposed) return undefined
    const repoPath = normalizePath(path)
    // An existing record keeps the `gitDir` it was created with; the one passed here is then
    // ignored.
    const record = this.#sessionMap.getOrInsertComputed(repoPath, () => this.#createRecord(repoPath, gitDir))
    const holder = { hooks }
    record.holders.add(holder)
    return {
      session: record.session,
      dispose: () => {
        // Disposing a handle twice does nothing the second time, since its holder is already gone,
        // so it cannot end a session that others still hold.
        if (!record.holders.delete(holder) || record.holders.size > 0) return
        this.#sessionMap.delete(repoPath)
        record.session.dispose()
      },
    }
  }

  isWorkingTreeStarting(repoPath: string): boolean {
    return this.#find(repoPath)?.workingTree?.isStarting ?? false
  }

  /** Since when, by `performance.now()`, every change of the path's git directories is seen; nothing while it is not. */
  watchedSince(repoPath: string): number | undefined {
    return this.#find(repoPath)?.group?.watchedSince(normalizePath(repoPath))
  }

  /**
   * Tells the path's subscribers of a write that the git library made, whatever the watcher sees of it. It comes before
   * anybody can read what was written.
   */
  pushAnnounced(repoPath: string, kinds: readonly RepositoryChange[], details: ChangeDetails): void {
    const record = this.#find(repoPath)
    // The files are stamped before the change is pushed, so that the watcher's later report of the
    // same state is recognized as old news. Without a group there is nothing to stamp.
    record?.group?.noteAnnounced(record.session.repoPath, kinds, details)
    // Goes straight to the session: `onChangeSeen` is not called for an announced write.
    record?.session.pushRepoChanges(kinds, { ...details, announced: true })
  }

  suspend(): void {
    this.#suspended = true
    for (const { session } of this.#sessionMap.values()) session.suspend()
  }

  resume(delayMs?: number): void {
    this.#suspended = false
    for (const { session } of this.#sessionMap.values()) session.resume(delayMs)
  }

  dispose(): void {
    this.#disposed = true
    // Disposing a session ends its streams, which runs the same callbacks as a last subscriber
    // leaving. That is how the groups and working-tree watchers are released, so no separate loop
    // over them is needed.
    for (const { session } of this.#sessionMap.values()) session.dispose()
    this.#sessionMap.clear()
  }

  #find(repoPath: string): WatchRecord | undefined {
    return this.#sessionMap.get(normalizePath(repoPath))
  }

  #createRecord(repoPath: string, gitDir: GitDir): WatchRecord {
    // Changes 100 ms apart keep putting off the 250 ms delay, so it is the maximum wait of 1500 ms
    // that gets them delivered.
    const { defaultRepoDelayMs = 250, defaultRepoMaxWaitMs = 1500 } = this.#options
    const { defaultWorkingTreeDelayMs = 500, defaultWorkingTreeMaxWaitMs = 2500 } = this.#options
    const session = new RepositoryWatchSession(
      repoPath,
      {
        defaults: { delayMs: defaultRepoDelayMs, maxWaitMs: defaultRepoMaxWaitMs },
        // `record` is assigned only further down. The callbacks may use it because nobody can
        // subscribe before the session has been returned.
        onFirstSubscriber: () => this.#connect(record),
        onLastSubscriber: () => this.#disconnect(record),
        onDidFire: (event) => this.#repositoryChanged.fire(event),
      },
      {
        defaults: { delayMs: defaultWorkingTreeDelayMs, maxWaitMs: defaultWorkingTreeMaxWaitMs },
        onFirstSubscriber: () => this.#watchWorkingTree(record),
        onLastSubscriber: () => {
          record.workingTree?.dispose()
          delete record.workingTree
          // Without its working-tree watcher the record may fall back from `polling` to `events`;
          // the watcher must be removed first, or it would still be counted.
          this.#recomputeWatchMode(record)
        },
        onDidFire: () => this.#workingTreeChanged.fire(repoPath),
      },
    )
    if (this.#suspended) session.suspend()
    const record: WatchRecord = { session, gitDir, holders: new Set(), watchMode: 'events' }
    return record
  }

  #connect(record: WatchRecord) {
    const { repoPath } = record.session
    const options = this.#options
    // The options come from the worktree that connects first; later ones join the group as it is.
    record.group = this.#watchGroups.getOrInsertComputed(
      commonGitDirOf(record.gitDir),
      (commonGitDir) =>
        new WatchGroup({
          commonGitDir,
          watchingProvider: options.watchingProvider,
          poller: this.#poller,
          ignoredWorktreeRoots: options.getIgnoredWorktreeRoots(repoPath),
          ignoredWorktreeFolders: options.getIgnoredWorktreeFolders(),
        }),
    )
    record.group.addSession(repoPath, record.gitDir, {
      onRepoChanged: (kinds, details, repeated) => this.#onRepoChanged(record, kinds, details, repeated),
      onFetchHeadChanged: () => {
        // The caches hear of a fetch before any listener does, so a listener that reads at once
        // does not get the old time from them.
        options.onChangeSeen(repoPath, ['lastFetched'], false)
        this.#fetchHeadChanged.fire(repoPath)
        for (const { hooks } of record.holders) hooks?.onFetchHeadChanged?.(repoPath)
      },
      onIgnoresChanged: () => this.#onIgnoresChanged(record),
      onUnwatchableChanged: () => this.#recomputeWatchMode(record),
    })
    // A group that is joined late may have become unwatchable long ago, and it calls
    // `onUnwatchableChanged` only on a change.
    this.#recomputeWatchMode(record)
    this.#repoWatchedChanged.fire({ repoPath, watched: true })
  }

  #disconnect(record: WatchRecord) {
    const { group, session, gitDir } = record
    delete record.group
    group?.removeSession(session.repoPath)
    // The last worktree to leave closes the group. It must leave the map too, or the next
    // `#connect` would join a disposed one.
    if (group?.size === 0) {
      group.dispose()
      this.#watchGroups.delete(commonGitDirOf(gitDir))
    }
    this.#repoWatchedChanged.fire({ repoPath: session.repoPath, watched: false })
  }

  #watchWorkingTree(record: WatchRecord) {
    const { session } = record
    record.workingTree = new WorkingTreeWatcher(session.repoPath, this.#options, this.#poller, {
      // A change without a path becomes an empty list marked incomplete, which counts as a change
      // of the whole working tree.
      onChanged: (path) => session.pushWorkingTreeChanges(path === undefined ? [] : [path], path === undefined),
      onIgnoreRulesChanged: () => {
        // The time is given because a single change without one leaves the whole batch without
        // `observedAt`.
        this.#onRepoChanged(record, ['ignores'], { observedAt: performance.now() }, false)
        this.#onIgnoresChanged(record)
      },
      onReliabilityChanged: () => this.#recomputeWatchMode(record),
    })
    this.#recomputeWatchMode(record)
  }

  /**
   * May also be called for changed ignore rules while only the working-tree stream has
   * subscribers. The session then drops the change, but `onChangeSeen` has still been told.
   */
  #onRepoChanged(record: WatchRecord, kinds: readonly RepositoryChange[], details: ChangeDetails, repeated: boolean) {
    const { session, workingTree } = record
    this.#options.onChangeSeen(session.repoPath, kinds, repeated)
    session.pushRepoChanges(kinds, details)
    // Where the working tree cannot be watched, a change of the index or HEAD is taken as a sign
    // that files may have changed too, as after a checkout.
    if (workingTree?.isUnwatchable && (kinds.includes('index') || kinds.includes('head'))) {
      session.pushWorkingTreeChanges([], true)
    }
  }

  #onIgnoresChanged({ session, workingTree, holders }: WatchRecord) {
    workingTree?.refreshIgnoreRules()
    for (const { hooks } of holders) hooks?.onIgnoresChanged?.(session.repoPath)
  }

  #recomputeWatchMode(record: WatchRecord) {
    // One unwatchable part is enough for `polling`, even if the other still gets events.
    const mode = record.group?.isUnwatchable || record.workingTree?.isUnwatchable ? 'polling' : 'events'
    if (mode === record.watchMode) return
    record.watchMode = mode
    this.#watchModeChanged.fire({ repoPath: record.session.repoPath, mode })
  }
}
