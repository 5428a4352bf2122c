import { dirname } from 'node:path'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import type { GitChangedEvent } from '#common/git/change-scopes.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import { isGone } from '#backend/foundation/files/is-gone.ts'
import { createRepoFinder } from '../catalog/repo-finder.ts'
import { listBreadcrumbNames, readBreadcrumb } from '../session-hooks/breadcrumbs.ts'
import { watchWorktreeAdminFolders } from '../watch/admin/worktree-admin-watcher.ts'
import { exists } from '../worktrees/worktree-folder.ts'
import { findCommonGitDir } from './admin-snapshot.ts'
import { createBreadcrumbWatch, createTurnEndBreadcrumbCheck } from './breadcrumb-watch.ts'
import type { DiscoveryParts } from './discovery-parts.ts'
import { createFolderPromotion } from './folder-promotion.ts'
import { cleanUpGoneWorktree, createDeletionRecovery } from './gone-worktrees.ts'
import { finishReturns } from './returning-worktrees.ts'
import { createSweepCoalescer } from './sweep-coalescer.ts'
import { repairWorktreeRootedRepos } from './worktree-root-repair.ts'
import { createWorktreeSweep } from './worktree-sweep.ts'

/** Long enough for git to finish a worktree whose first files were just seen. */
const settleMs = 500
/** Between two looks for worktrees whose disk is away. */
const diskCheckMs = 5000

/** Keeps the catalog in line with what happens on the disk behind Orvane's back. Nothing runs before `start`. */
export function createWorktreeDiscovery(parts: DiscoveryParts) {
  const { db, events, logger, aborted, breadcrumbDir } = parts
  const onError = (err: unknown) => logger.warn('worktree discovery failed', { err })
  const sweeps = createSweepCoalescer({ sweep: createWorktreeSweep(parts), onError })
  const recoverDeletions = createDeletionRecovery(parts)
  const promoteFolders = createFolderPromotion(parts)
  const repoAt = createRepoFinder(db)
  const stops = new DisposableStack()
  const turnEndCheck = createTurnEndBreadcrumbCheck<SessionRecord>({
    listNames: () => listBreadcrumbNames(breadcrumbDir),
    creatorOf: async (name) => (await readBreadcrumb(breadcrumbDir, name))?.sessionId,
    sessionRepoId: (sessionId) => db.getSessionMetadata(sessionId)?.repoId,
    checkoutRepoId: ({ repoId }) => repoId,
    reconcile: ({ repoIds }) => sweeps.request(repoIds),
    logger,
  })

  const passes = createKeyedQueue()
  const dueRepoIds = new Set<string>()
  /** Git may list their worktrees otherwise now, even where its files are the same as when it was last asked. */
  const outdatedRepoIds = new Set<string>()
  /** The repository of each worktree that went with its disk, by the worktree's path. */
  const away = new Map<string, string>()
  let diskCheck: NodeJS.Timeout | undefined
  let timer: NodeJS.Timeout | undefined
  let trusted = new Set<string>()
  let isStarted = false

  async function runDue() {
    if (aborted.aborted) return
    await recoverDeletions()
    await repairWorktreeRootedRepos(parts)
    if (!aborted.aborted) await promoteFolders()
    const [outdated, others] = [[...outdatedRepoIds], [...dueRepoIds.difference(outdatedRepoIds)]]
    outdatedRepoIds.clear()
    dueRepoIds.clear()
    await sweeps.request(outdated)
    await sweeps.request(others, { throttled: true })
  }

  /** Without a repository, only the cheap passes run. */
  function schedule(repoId?: string) {
    if (!isStarted || stops.disposed) return
    if (repoId) dueRepoIds.add(repoId)
    timer ??= setTimeout(() => {
      timer = undefined
      passes.run('', runDue).catch((err: unknown) => aborted.aborted || onError(err))
    }, settleMs).unref()
  }

  function onWorktreeFound(repoPath: string) {
    const repo = repoAt(repoPath)
    if (repo) outdatedRepoIds.add(repo.id)
    schedule(repo?.id)
  }

  /** A repository that went with its disk is no longer watched, so nothing else tells when its worktrees are back. */
  function awaitDisk(worktreePath: string) {
    const repo = repoAt(worktreePath)
    if (!repo || !isGone(dirname(worktreePath))) return
    away.set(worktreePath, repo.id)
    diskCheck ??= setTimeout(lookForDisks, diskCheckMs).unref()
  }

  async function lookForDisks() {
    for (const [path, repoId] of away) {
      if (!(await exists(path).catch(() => false))) continue
      away.delete(path)
      schedule(repoId)
    }
    diskCheck = away.size > 0 && !stops.disposed ? setTimeout(lookForDisks, diskCheckMs).unref() : undefined
  }

  function onCatalogChanged() {
    const before = trusted
    trusted = new Set(db.getRepos().flatMap((repo) => (repo.trusted ? [repo.id] : [])))
    for (const id of trusted.difference(before)) schedule(id)
    schedule()
  }

  function onGitChanged({ repoPath, repoPaths = [repoPath], scopes }: GitChangedEvent) {
    if (!scopes.some((scope) => scope === 'worktree-list' || scope === 'refs' || scope === 'all')) return
    for (const path of repoPaths) schedule(repoAt(path)?.id)
  }

  return {
    start(): void {
      if (aborted.aborted || stops.disposed) return
      isStarted = true
      const reconcile = () => sweeps.request()
      stops
        .adopt(
          createBreadcrumbWatch({ breadcrumbDir, reconcile, isReconcileInFlight: sweeps.isInFlight, logger }),
          (watch) => watch.dispose(),
        )
        .arm()
      stops.defer(
        watchWorktreeAdminFolders({
          events,
          logger,
          listRepoPaths: () => db.getRepos().flatMap((repo) => (repo.trusted ? [repo.path] : [])),
          resolveCommonGitDir: findCommonGitDir,
          onWorktreeFound,
        }),
      )
      stops.defer(
        listen(events, {
          'catalog-changed': onCatalogChanged,
          'git-changed': onGitChanged,
          'worktree-gone'({ worktreePath }) {
            awaitDisk(worktreePath)
            void cleanUpGoneWorktree(parts, worktreePath)
          },
          // A folder that was in use may be free now.
          'sessions-changed': () => schedule(),
          'terminals-changed': () => schedule(),
        }),
      )
      onCatalogChanged()
    },

    /** Undoes or completes the deletions that the last back end left unfinished. */
    recoverDeletions: (): Promise<void> => passes.run('', recoverDeletions),
    finishReturns: (): Promise<void> => passes.run('', () => finishReturns(parts)),
    /** Settles when the repository's worktrees have their rows, unless another sweep is running. */
    sweep: (repoId: string): Promise<void> => sweeps.request([repoId]),

    /** While nobody watched the checkout, its branch may have been renamed. */
    onOpened(worktreePath: string): void {
      schedule(repoAt(worktreePath)?.id)
    },

    /** For whoever needs to know now what was stored of a branch, which somebody may have renamed a moment ago. */
    async followRenamedBranches(worktreePath: string): Promise<void> {
      const repo = repoAt(worktreePath)
      if (repo) await parts.identities.followRenamedBranches(repo).catch(onError)
    },

    onTurnEnded(session: SessionRecord): void {
      if (aborted.aborted) return
      void turnEndCheck.onTurnEnded(session)
      schedule(session.repoId)
    },

    dispose(): void {
      clearTimeout(timer)
      clearTimeout(diskCheck)
      stops.dispose()
    },
  }
}
