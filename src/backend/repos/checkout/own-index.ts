import type { ChildProcess } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { probeProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { copyIndex } from '#backend/git/process/copy-index.ts'
import { explainLockInHook } from '../errors/lock-in-hook.ts'
import { guardIndexLock, holdsIndexLock, indexLockOf, lockMarkOf, releaseIndexLock } from './index-lock.ts'
import type { Place } from './place.ts'
import type { RunGit } from './ref-moves.ts'
import type { SwapThread } from './swap-thread.ts'
import { changeEntries, copyWholeIndex, placeIndex } from './whole-index.ts'

/** What a git command needs to work in an index of its own. */
export interface OwnIndex {
  env: { GIT_INDEX_FILE: string }
  onSpawn: (child?: ChildProcess) => void
}

interface OwnIndexPlace {
  place: Place
  /** Holds the lock by its mark. */
  folder: string
  git: (env?: NodeJS.ProcessEnv) => RunGit
  thread: SwapThread
}

export const ownIndexOf = (folder: string) => `${folder}/own-index`

/** Is there once somebody has removed the lock. */
const lossMarkOf = (folder: string) => `${folder}/lock-lost`

/** The git that works in it. It may go on when we have ended. */
export const workerOf = (folder: string) => `${folder}/worker.json`

/** Asking who a process is takes long on some systems, and most git commands have ended by then. */
const longCommandMs = 500

export async function workInOwnIndex<Result>(
  where: OwnIndexPlace,
  work: (index: OwnIndex) => Promise<Result>,
): Promise<Result> {
  const { place, folder, git } = where
  let timer: NodeJS.Timeout | undefined
  const endGuard = guardIndexLock(place.gitDir, lockMarkOf(folder), () => writeFileSync(lossMarkOf(folder), ''))
  const record = (pid: number, startIdentity: string) =>
    writeFileSync(workerOf(folder), JSON.stringify({ pid, startIdentity }))
  try {
    await copyWholeIndex(git(), place.gitDir, `${folder}/before`)
    await copyIndex(`${folder}/before`, ownIndexOf(folder))
    return await work({
      env: { GIT_INDEX_FILE: ownIndexOf(folder) },
      onSpawn(child) {
        const { pid } = child ?? {}
        if (pid === undefined) return
        record(pid, '')
        clearTimeout(timer)
        timer = setTimeout(async () => {
          const probe = await probeProcessIdentity(pid)
          if (probe.status === 'found' && timer) record(pid, probe.identity.startIdentity)
        }, longCommandMs).unref()
      },
    })
  } catch (err) {
    throw explainLockInHook(err, place.root, indexLockOf(place.gitDir))
  } finally {
    endGuard()
    clearTimeout(timer)
    timer = undefined
    await closeOwnIndex(where)
  }
}

/** Whatever git has left in its index becomes the checkout's, and the lock is let go. */
export async function closeOwnIndex({ place, folder, git, thread }: OwnIndexPlace): Promise<void> {
  const { gitDir, hashLength } = place
  const [index, mark] = [ownIndexOf(folder), lockMarkOf(folder)]
  const [before, now] = await Promise.all([`${folder}/before`, index].map((file) => unlessMissing(stat(file))))
  const isChanged = now !== undefined && (now.mtimeMs !== before?.mtimeMs || now.size !== before.size)
  const wasLost = (await unlessMissing(stat(lossMarkOf(folder)))) !== undefined
  if (!wasLost && (await holdsIndexLock(gitDir, mark))) {
    if (isChanged) await placeIndex(index, gitDir)
    return releaseIndexLock(gitDir, mark)
  }
  await releaseIndexLock(gitDir, mark)
  if (!isChanged) return
  // Somebody has removed the lock by hand, and may have staged more since: that stays.
  await copyIndex(index, `${folder}/after`)
  const job = { folder, gitDir, hashLength }
  const lost = await thread.run('findLostEntries', job, { files: 0, indexBytes: 2 * now.size })
  if (lost.length > 0) await changeEntries(git(), lost)
}
