/*
 * Follows one checkout and turns what its watch reports into `git-changed` and
 * `worktree-signals-changed`. `attach` resolves the git directory, subscribes to the repository
 * and reads the refs; `want` then starts or ends the working tree watch, together with the live
 * summary and the signals that depend on it. The branch and relevant refs, kept up to date by ref
 * reads or by the summary, decide how a moved ref is reported. `close` may come at any moment, so
 * the asynchronous steps check `closed` after they have waited.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { sequentialize } from '#common/async/sequentialize.ts'
import type { GitChangeScope } from '#common/git/change-scopes.ts'
import type { WorktreeSignals, WorktreeSummary } from '#common/git/worktree-summary.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { commonGitDirOf, readSmallFile, type GitDir } from '#backend/git/process/git-dir-files.ts'
import { normalizePath } from '#backend/git/paths.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import { changeKindsToScopes } from '../library/change-scopes.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryChangeEvent } from '../watch/watch-events.ts'
import type { WatchHandle } from '../watch/watch-service.ts'
import { readWorktreeRefs, relevantRefsOf, type WorktreeRefs } from './checkout-state.ts'

export interface WatchedCheckoutParts {
  lib: GitLibrary
  events: BackendEventEmitter
  logger: ScopedLogger
  readSignals: (worktreePath: string) => Promise<WorktreeSignals>
  onModified: (checkoutPath: string) => void
}

export interface WatchWish {
  /** Every spelling under which changes are announced; the first is used for reads. */
  paths: readonly string[]
  workingTree: boolean
}

const workingTreeTiming = { delayMs: 500, maxWaitMs: 2500 }
/** A watcher that starts reports that anything may have changed, which is nobody's work. */
const startRescanWindowMs = 10_000
/**
 * A change with more paths than this is announced without its paths.
 */
const maxAnnouncedPaths = 200
/** `git reset --soft` leaves the index alone, and yet changes what is staged. */
const ownBranchChanges = ['heads', 'index'] as const

/** One watched checkout, from `attach` to `close`; it is never used again. */
export class WatchedCheckout {
  readonly #parts: WatchedCheckoutParts
  readonly #stops = new DisposableStack()
  readonly path: string
  #wish: WatchWish
  #handle: WatchHandle | undefined
  /**
   * Set while the working tree is watched; without it no signals are published.
   */
  #workingTreeWatch: DisposableStack | undefined
  /**
   * The signals last emitted, against which a new read is compared.
   */
  #signals: WorktreeSignals | undefined
  /**
   * The latest read of the signals; a summary waits for it before it asks for another.
   */
  #publishing: Promise<void> = Promise.resolve()
  /**
   * Counts the ref reads under way, during which the known branch may be out of date.
   */
  #refreshes = 0
  gitDir: GitDir | undefined
  /** Null when detached; undefined while unknown. */
  branch: string | null | undefined
  relevantRefs: string[] | undefined
  /** Why it could not be attached. */
  unattached: string | undefined
  closed = false

  constructor(wish: WatchWish, parts: WatchedCheckoutParts) {
    this.#parts = parts
    this.#wish = wish
    this.path = wish.paths[0]!
  }

  get isAttached(): boolean {
    return this.#handle !== undefined
  }

  get wantsWorkingTree(): boolean {
    return this.#wish.workingTree
  }

  get paths(): readonly string[] {
    return this.#wish.paths
  }

  /** Never fails. `unfollowable`: the `.git` entry names a git directory that is not there. */
  async attach(): Promise<'unfollowable' | undefined> {
    const { lib, logger } = this.#parts
    const { path } = this
    const giveUp = (reason: string, err?: unknown) => {
      this.unattached = reason
      logger.debug('checkout is not watched', { path, reason, err })
      return undefined
    }
    try {
      // A closed checkout is replaced at the next recompute if it is still wanted, so a folder
      // that appears later can be attached then.
      if (!existsSync(path)) this.close()
      if (this.closed) return undefined
      const gitDir = await lib.provider.config.getGitDir(path).catch(() => undefined)
      if (this.closed) return undefined
      if (!gitDir) return giveUp('its git directory could not be resolved')
      this.gitDir = gitDir
      if (!existsSync(join(gitDir.uri, 'HEAD')) || !existsSync(commonGitDirOf(gitDir))) {
        this.close()
        return 'unfollowable'
      }
      // A failure here is logged and does not stop the attach.
      await lib.open(path).catch((err: unknown) => logger.debug('could not register checkout with core', { path, err }))
      if (this.closed) return undefined

      // Nothing is awaited between the check above and this assignment, so `close` cannot slip in
      // and miss the handle.
      this.#handle = lib.watchService.watch(path, gitDir)
      if (!this.#handle) return giveUp('core declined to watch it')
      // Given as a function, so the subscription can ask for the refs as they are now; they are
      // unknown until the first read ends.
      const subscription = this.#handle.session.subscribe({ relevantRefs: () => this.relevantRefs })
      this.#stops.defer(() => subscription.dispose())
      subscription.onDidChange((event) => this.#onRepositoryChanged(event))
      // Only now: measuring the branch may take long, and nobody may miss what happens meanwhile.
      await this.refreshRefs()
      // Takes the wish as it is by now, since `want` may have been called during the attach, when
      // without a handle it could merely store it.
      if (!this.closed) this.want(this.#wish)
      return undefined
    } catch (err) {
      return giveUp('attaching it threw', err)
    }
  }

  want(wish: WatchWish): void {
    this.#wish = wish
    // A repeated wish keeps the running watch, so `want` can be called at each recompute.
    if (this.#handle && wish.workingTree) this.#workingTreeWatch ??= this.#watchWorkingTree(this.#handle)
    else {
      this.#workingTreeWatch?.dispose()
      // Forgetting the signals makes the next working tree watch emit them again, even if they are
      // the same.
      this.#workingTreeWatch = this.#signals = undefined
    }
  }

  announce(scopes: readonly GitChangeScope[], paths?: readonly string[]): void {
    if (this.closed || scopes.length === 0) return
    const repoPaths = this.paths
    const change = { repoPath: repoPaths[0]!, repoPaths, scopes, ...(paths && { paths }) }
    this.#parts.events.emit('git-changed', { ...change, origin: 'watcher' })
  }

  /** Whether a change to the merge targets of these branches, or of all, may concern it. */
  isAffectedBy(branches: ReadonlySet<string> | undefined): boolean {
    // In doubt the answer is yes: when no branches are named, before the branch is known, or
    // during a read that may change it.
    return !branches || this.branch === undefined || this.#refreshes > 0 || branches.has(this.branch ?? '')
  }

  readonly refreshRefs = sequentialize(async (): Promise<void> => {
    if (this.closed) return
    const { lib, logger } = this.#parts
    // The base is asked for just when the working tree is wanted.
    const options = { linked: this.gitDir?.commonUri !== undefined, base: this.wantsWorkingTree }
    this.#refreshes++
    try {
      const refs = await readWorktreeRefs(lib.forRepo(this.path), options, logger)
      this.#follow(refs)
    } catch (err) {
      logger.debug('could not read checkout refs', { path: this.path, err })
    } finally {
      this.#refreshes--
    }
  })

  readHeadFile(): Promise<string | undefined> {
    return readSmallFile(`${this.gitDir?.uri}/HEAD`).catch((err: unknown) => {
      this.#parts.logger.debug('HEAD read', { path: this.path, err })
      return undefined
    })
  }

  close(): void {
    // Set first, so that steps still waiting stop when they resume. Closing twice does no harm, as
    // the stacks dispose once and the fields are cleared.
    this.closed = true
    this.#workingTreeWatch?.dispose()
    this.#stops.dispose()
    this.#handle?.dispose()
    this.#handle = this.#workingTreeWatch = undefined
  }

  #onRepositoryChanged(event: RepositoryChangeEvent) {
    const scopesOf = ({ changes, refs }: Pick<RepositoryChangeEvent, 'changes' | 'refs'>) => {
      // On `topic`, a moved ref of that name under `headsPrefix` adds `heads` and `index` to the
      // reported changes; a move of another branch adds nothing.
      const hasMoved = typeof this.branch === 'string' && refs.has(headsPrefix + this.branch)
      return changeKindsToScopes(hasMoved ? [...changes, ...ownBranchChanges] : changes)
    }
    const scopes = scopesOf(event)
    // The library announces its own writes, but under one spelling of the path.
    const isAnnounced = this.paths.every((path) => path === normalizePath(this.path))
    this.announce(isAnnounced ? scopesOf(event.unannounced) : scopes)
    if (this.#workingTreeWatch) this.#publishSignals()
    else if (scopes.includes('all') || scopes.includes('config')) void this.refreshRefs()
  }

  #watchWorkingTree({ session }: WatchHandle): DisposableStack {
    const { lib, onModified } = this.#parts
    const { delayMs, maxWaitMs } = workingTreeTiming
    const stops = new DisposableStack()
    const end = (subscription: { dispose(): void }) => subscription.dispose()
    // For the first ten seconds a change does not count as a modification, unless it names paths,
    // which ends the window at once.
    let rescanUntil = performance.now() + startRescanWindowMs

    stops.adopt(session.subscribeToWorkingTree(workingTreeTiming), end).onDidChangeWorkingTree((change) => {
      const { paths, incomplete } = change
      this.announce(['working-tree'], incomplete || paths.size > maxAnnouncedPaths ? undefined : [...paths])
      // Where the watch service has no start time for the path, the window does not apply and each
      // change counts as a modification.
      const isByEvents = lib.watchService.watchedSince(this.path) !== undefined
      if (paths.size > 0) rescanUntil = 0
      if (performance.now() >= rescanUntil || !isByEvents) onModified(this.path)
      this.#publishSignals()
    })

    const pacing = { workingTreeDelayMs: delayMs, workingTreeMaxWaitMs: maxWaitMs }
    const summary = stops.adopt(lib.summaries.subscribe(this.path, pacing), end)
    summary.onDidChange((current) => this.#onSummary(current))
    // A summary that is already there is taken over at once. Its signals are asked for in a later
    // promise callback, when `want` has stored this stack; before that, nothing would be emitted.
    if (summary.current) this.#onSummary(summary.current)
    return stops
  }

  #onSummary(summary: WorktreeSummary) {
    // Relevant refs are kept for linked worktrees; in a main one they stay undefined.
    const relevantRefs = this.gitDir?.commonUri ? relevantRefsOf(summary, this.relevantRefs) : undefined
    this.#follow({ branch: summary.branch ?? null, relevantRefs })
    // What made the summary change has mostly been read for the signals as well.
    void this.#publishing.then(() => {
      // With one uncommitted file and a dirty summary, and the other values equal, nothing more is
      // read; if `ahead` differs, one more read is started.
      if (!this.#signals || !isToldBy(this.#signals, summary)) this.#publishSignals()
    })
  }

  /** After a switch, commits on the new branch went unnoticed until now. */
  #follow({ branch, relevantRefs }: WorktreeRefs) {
    // Going from unknown to `main` is the first reading and no switch; from `main` to `topic`, or
    // to detached, is one.
    const isOther = this.branch !== undefined && this.branch !== branch
    this.branch = branch
    this.relevantRefs = relevantRefs
    if (isOther) this.announce(changeKindsToScopes(ownBranchChanges))
  }

  #publishSignals(): void {
    this.#publishing = this.#readSignals()
  }

  /** However many changes come during one read, one more read follows. */
  readonly #readSignals = sequentialize(async (): Promise<void> => {
    const { events, logger, readSignals } = this.#parts
    if (this.closed) return
    const signals = await readSignals(this.path).catch((err: unknown) => {
      logger.debug('could not read worktree signals', { path: this.path, err })
    })
    // Nothing is emitted if the read failed, if the working tree watch ended meanwhile, or if the
    // values are the same as last time.
    if (!signals || !this.#workingTreeWatch || isDeepStrictEqual(signals, this.#signals)) return
    this.#signals = signals
    // Emitted once for each spelling, as the event carries a single path.
    for (const worktreePath of this.paths) events.emit('worktree-signals-changed', { worktreePath, signals })
  })
}

/**
 * Tells whether signals and summary agree in what both contain, so that a summary change caused by
 * something already read needs no further read.
 */
function isToldBy(
  signals: WorktreeSignals,
  { dirty, detached, ahead, behind, upstream, base }: WorktreeSummary,
): boolean {
  // A base of tier `upstream` counts as no base here: with 3 commits ahead of such a base this is
  // null, and with another tier it is 3.
  const aheadOfBase = base && base.tier !== 'upstream' ? base.ahead : null
  return (
    signals.uncommittedFiles > 0 === dirty &&
    isDeepStrictEqual(
      [signals.detached, signals.liveUpstream, signals.ahead, signals.behind, signals.aheadOfBase],
      [detached, upstream?.missing === false, ahead, behind, aheadOfBase],
    )
  )
}
