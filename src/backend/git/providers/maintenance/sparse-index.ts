/*
 * Turns a worktree's sparse index on and off, and keeps track of who turned it on by means of two
 * marker files. Applying writes the pending file, runs git, and then renames pending to applied;
 * reverting does something only if the applied file is there. Each reconciliation compares the
 * files with the setting, which repairs what an interrupted run left behind. Changes to the files
 * belong under the marker lock.
 */
import { existsSync } from 'node:fs'
import { mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises'
import { localize } from '#backend/git/errors/messages.ts'
import type { MaintainedRepository } from './maintained-repository.ts'
import { MarkerLockContentionError } from './marker-lock.ts'
import { probeConfig } from './setting-probes.ts'
import type { Optimization } from './status-optimizations.ts'

export interface SparseIndexState {
  /**
   * Undefined when the caller could not tell.
   */
  enabled: boolean | undefined
  /** Orvane turned it on. */
  applied: boolean
}

/** Files in the worktree's own git directory, since a sparse index is that one worktree's. */
function getSparseIndexMarkerPaths(gitDir: string) {
  // Pending says that a switch was begun, applied that it was seen to succeed.
  const dir = `${gitDir}/qm-sparse-index`
  return { dir, pending: `${dir}/pending`, applied: `${dir}/applied` }
}
type Markers = ReturnType<typeof getSparseIndexMarkerPaths>

/**
 * The caller must hold the marker lock. Enabled with a pending file ends as applied; enabled with
 * neither file means the person's own setting, so applied is false; disabled removes both files,
 * also when they are already gone.
 */
async function reconcileSparseIndexMarkersUnlocked({ pending, applied }: Markers, enabled: boolean) {
  if (enabled && existsSync(pending)) await rename(pending, applied)
  if (!enabled) await Promise.all([rm(pending, { force: true }), rm(applied, { force: true })])
  return { enabled, applied: existsSync(applied) }
}

/**
 * Reads the setting anew, since a value obtained before the lock was taken may be outdated.
 */
const reconcileWithConfig = async (repo: MaintainedRepository, markers: Markers) =>
  reconcileSparseIndexMarkersUnlocked(markers, (await probeConfig(repo)).sparseIndex)

/** Never waits for the lock: it is asked in passing, and the files alone are a fair answer. */
export async function reconcileSparseIndexMarkers(
  repo: MaintainedRepository,
  gitDir: string,
  enabled: boolean | undefined,
): Promise<SparseIndexState> {
  if (enabled === undefined) return { enabled, applied: false }
  const markers = getSparseIndexMarkerPaths(gitDir)
  const isApplied = existsSync(markers.applied)
  const byFiles = { enabled, applied: isApplied && enabled }
  // The lock is needed only if there is something to settle: a pending file, or an applied file
  // although the index is no longer sparse.
  if (!existsSync(markers.pending) && (!isApplied || enabled)) return byFiles
  return repo
    .withMarkerLock(() => reconcileWithConfig(repo, markers), { waits: false })
    .catch((err: unknown) => {
      // The files stay as they are, so a later call can settle them.
      if (err instanceof MarkerLockContentionError) return byFiles
      throw err
    })
}

/** Answers whether Orvane owns a sparse index afterwards. A failed run may have switched it all the same. */
async function switchSparseIndex(repo: MaintainedRepository, markers: Markers, on: boolean): Promise<boolean> {
  try {
    await repo.run(['sparse-checkout', 'reapply', on ? '--sparse-index' : '--no-sparse-index'], {
      notify: ['index', 'config'],
    })
  } catch (cause) {
    // The failure may itself be a cancellation, and the records must be brought in line with the
    // setting even then.
    const state = await reconcileWithConfig(repo.uncancellable, markers).catch((err: unknown) => {
      const message = on
        ? localize('Unable to enable the sparse index or reconcile its ownership record')
        : localize('Unable to disable the sparse index or reconcile its ownership record')
      throw new AggregateError([cause, err], message, { cause })
    })
    // The failure is forgiven only if both setting and record ended up as wanted. If git was
    // interrupted after setting `index.sparse`, turning on finds both true and answers true.
    if (state.enabled !== on || state.applied !== on) throw cause
    return on
  }
  return (await reconcileSparseIndexMarkersUnlocked(markers, on)).applied
}

async function canTurnSparse(repo: MaintainedRepository, gitDir: string): Promise<boolean> {
  // Git's sparse index requires a sparse checkout in cone mode.
  const { sparseCheckout, sparseCheckoutCone } = await probeConfig(repo)
  if (!sparseCheckout || !sparseCheckoutCone) return false
  // Shared index files are the trace of a split index, which does not go together with a sparse
  // one.
  const isSplit = (await readdir(gitDir)).some((name) => name.startsWith('sharedindex.'))
  return !isSplit && !(await repo.context.provider.pausedOps.hasPausedOperation(repo.path, repo.signal))
}

const findGitDir = async ({ context, path }: MaintainedRepository) =>
  (await context.provider.config.getGitDir(path)).uri

export const sparseIndex: Optimization = {
  apply: (repo) =>
    repo.withMarkerLock(async () => {
      const gitDir = await findGitDir(repo)
      const markers = getSparseIndexMarkerPaths(gitDir)
      const { enabled, applied } = await reconcileWithConfig(repo, markers)
      // Already on: true if the record is Orvane's, false if it is the person's own.
      if (enabled) return applied
      if (!(await canTurnSparse(repo, gitDir))) return false
      await mkdir(markers.dir, { recursive: true })
      // Written before git runs, so that a crash in between leaves a trace of who began the
      // switch. `wx` fails on an existing file, but the reconciliation above has just removed any.
      await writeFile(markers.pending, '', { flag: 'wx' })
      return switchSparseIndex(repo, markers, true)
    }),
  revert: (repo) =>
    repo.withMarkerLock(async () => {
      const markers = getSparseIndexMarkerPaths(await findGitDir(repo))
      // Without the applied record the sparse index is the person's own and stays on.
      if ((await reconcileWithConfig(repo, markers)).applied) await switchSparseIndex(repo, markers, false)
    }),
}
