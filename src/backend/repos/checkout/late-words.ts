import type { PathLike } from 'node:fs'
import { mkdir, mkdtemp, stat, writeFile } from 'node:fs/promises'
import { posix } from 'node:path'
import { once } from '#common/collections/once.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { replaceIndex } from '#backend/git/process/replace-index.ts'
import { createTemporaryIndex } from '#backend/git/process/temporary-index.ts'
import { indexLocked } from '../errors/to-git-command-error.ts'
import { indexLockOf } from './index-lock.ts'
import type { Place } from './place.ts'
import { findElsewhere, type RefMove, type RunGit } from './ref-moves.ts'
import { factsOf, isPlaced, placeOf, statsOf, swapFiles, type Swap } from './swap-files.ts'
import type { SwapThread } from './swap-thread.ts'
import { changeEntries } from './whole-index.ts'

/** A change that is done. Its folder still has the old files. */
export interface DoneChange {
  place: Place
  swap: Swap
  moves: readonly RefMove[]
  /** The files are as the index has them. Else the old files were edited, and are in no commit. */
  followsIndex: boolean
  git: (env?: NodeJS.ProcessEnv) => RunGit
}

/** Somebody who had a file open, or a commit that had read the index, may write a moment later than we have changed it. */
const looksAfterMs = [15, 60, 250, 1000]
const maxMergedBytes = 64 * 1024 * 1024
const mergeAttempts = 5
const indexAttempts = 10
const indexPauseMs = 20

/** What came of an old file so far. Its program may have written half a line, and go on. */
interface Merged {
  now: Buffer | undefined
  base: Buffer | undefined
  theirs: Buffer
  /** The facts of the file that holds both. */
  facts: string
}

/** What was brought of an old file so far, which outlives Orvane. */
export const broughtOf = (folder: string, step: number) => `${folder}/brought-${step}`

/** Brings in what was written into an old file while it was replaced. `merged` is what earlier looks have brought. */
export async function bringLateWords(
  thread: SwapThread,
  { swap, followsIndex, git }: Omit<DoneChange, 'place' | 'moves'>,
  merged = new Map<number, Merged>(),
): Promise<void> {
  const late = await thread.run('findLateWords', swap, { files: swap.steps.length, indexBytes: 0 })
  for (const step of late) {
    const kept = statsOf(`${swap.folder}/kept/${step}`)
    if (kept) swap.steps[step]!.seen = factsOf(kept)
    merged.set(
      step,
      await mergeKept(git, swap, step, followsIndex ? `${swap.folder}/before` : undefined, merged.get(step)),
    )
  }
}

/**
 * Puts the files back. What somebody has written into a new one meanwhile is brought along. Answers the paths where that
 * failed: they stay as they are, and their old files in our folder.
 */
export async function takeBack(thread: SwapThread, { swap, git }: Pick<DoneChange, 'swap' | 'git'>): Promise<string[]> {
  const edited = await thread.run('takeBackFiles', swap, { files: swap.steps.length, indexBytes: 0 })
  const left: string[] = []
  for (const step of edited) {
    const merged = await mergeKept(git, swap, step, `${swap.folder}/draft`).catch(() => undefined)
    if (!merged) left.push(swap.steps[step]!.path)
  }
  return left
}

/** Merges a kept file into the one that is there now. Both came from what the index has. */
async function mergeKept(
  git: DoneChange['git'],
  swap: Swap,
  step: number,
  index: string | undefined,
  earlier?: Merged,
): Promise<Merged> {
  const { path, next } = swap.steps[step]!
  const read = (file: PathLike) => readOutsideFile(file.toString(), { maxBytes: maxMergedBytes })
  const theirs = await read(`${swap.folder}/kept/${step}`)
  const brought = broughtOf(swap.folder, step)
  const before = earlier?.theirs ?? (await unlessMissing(read(brought)))
  const filtered = ['cat-file', '--filters', `:${path}`]
  const original = index && !before && (await git({ GIT_INDEX_FILE: index })(filtered).catch(() => undefined))
  for (let attempt = 0; attempt < mergeAttempts; attempt++) {
    const folder = await mkdtemp(`${swap.folder}/late-`)
    const place = placeOf(swap.root, path)
    const there = statsOf(place)
    const found = there?.isFile() ? await read(place) : undefined
    if (!earlier && before?.equals(theirs))
      return { now: found, base: before, theirs, facts: there ? factsOf(there) : '' }
    const isAsMerged = earlier !== undefined && there !== undefined && factsOf(there) === earlier.facts
    const now = isAsMerged ? earlier.now : found
    const base = isAsMerged ? earlier.base : (before ?? (original ? Buffer.from(original, 'latin1') : undefined))
    const ready = placeOf(`${folder}/next`, path)
    await mkdir(placeOf(`${folder}/next`, posix.dirname(path)), { recursive: true })
    await mkdir(`${folder}/kept`)
    const merged = base && now ? await merge(git(), folder, now, base, theirs) : undefined
    // What can't be merged only takes the place of what we have put there ourselves.
    const isFree = !there || isAsMerged || (next !== null && isPlaced(swap, next, there))
    if (!merged && !isFree) break
    const { mode } = there ?? statsOf(`${swap.folder}/kept/${step}`)!
    await writeFile(ready as string, merged ?? theirs, { mode: Number(mode) & 0o777 })
    const steps = [{ path, seen: there?.isFile() ? factsOf(there) : null, next: factsOf(statsOf(ready)!) }]
    const outcome = swapFiles({ root: swap.root, folder, steps, time: Date.now() })
    if ('stats' in outcome) {
      await writeFile(brought, theirs)
      return { now, base, theirs, facts: factsOf(outcome.stats.get(path)!) }
    }
  }
  throw new Error(`What was written into ${path} while it was replaced lies in ${swap.folder}/kept/${step}`)
}

/** Where both have changed the same lines, both stay. Nothing for what is no text. */
async function merge(
  git: RunGit,
  folder: string,
  now: Buffer,
  base: Buffer,
  theirs: Buffer,
): Promise<Buffer | undefined> {
  const files = { now, base, theirs }
  for (const [name, content] of Object.entries(files)) await writeFile(`${folder}/${name}`, content)
  const names = Object.keys(files).map((name) => `${folder}/${name}`)
  const merged = await git(['merge-file', '-p', '--union', ...names]).catch(() => undefined)
  return merged === undefined ? undefined : Buffer.from(merged, 'latin1')
}

/**
 * Brings the change into the index again where a commit that failed has taken it out. False when somebody has written the
 * index meanwhile.
 */
async function bringLostEntries(
  thread: SwapThread,
  { place: { gitDir, hashLength }, swap: { folder }, moves, git }: DoneChange,
): Promise<boolean> {
  const index = `${gitDir}/index`
  const seen = await unlessMissing(stat(index, { bigint: true }))
  const { size } = await stat(`${folder}/after`)
  const lost = await thread.run('findLostEntries', { folder, gitDir, hashLength }, { files: 0, indexBytes: size })
  if (lost.length === 0 || !seen) return true
  await using next = await createTemporaryIndex(index)
  await changeEntries(git(next.env), lost)
  // Last, since a reset writes the index first, and moves its branch a moment later.
  if ((await findElsewhere(git(), moves)) !== undefined) return true
  // Somebody may have checked out another branch, which is as this one was before.
  const head = (await git()(['rev-parse', 'HEAD'])).trim()
  return moves.every(({ to }) => to !== head) || replaceIndex(next.path, index, seen)
}

export interface LateWords {
  /** Looks a few times, and then calls `end`. Where something could not be brought along, the old files have it. */
  watch(done: DoneChange, end: (isWhole: boolean) => Promise<void>): void
  /** Looks now at what is watched in a checkout, and ends that. */
  settle(gitDir: string): Promise<void>
  dispose(): void
}

export function createLateWords({ thread, logger }: { thread: SwapThread; logger: ScopedLogger }): LateWords {
  const watched = new Map<string, { settle: () => Promise<void>; timers: NodeJS.Timeout[] }>()
  const settle = async (gitDir: string) => watched.get(gitDir)?.settle()

  return {
    watch(done, end) {
      const { gitDir } = done.place
      let looking = Promise.resolve(true)
      const merged: Parameters<typeof bringLateWords>[2] = new Map()
      const failed = (err: unknown) => {
        logger.warn('what was written while files were replaced may be missing', { gitDir, err })
        return false
      }
      const keepInIndex = async () => {
        for (let attempt = 1; !(await bringLostEntries(thread, done)); attempt++) {
          if (attempt === indexAttempts) throw indexLocked(indexLockOf(gitDir))
          await sleep(attempt * indexPauseMs)
        }
      }
      const lookOnce = async () => {
        const hasWords = await bringLateWords(thread, done, merged).then(() => true, failed)
        if (done.followsIndex && done.moves.length > 0) await keepInIndex().catch(failed)
        return hasWords
      }
      const look = () => (looking = looking.then(async (isWhole) => (await lookOnce()) && isWhole))
      // Whoever changes the checkout next waits for a last look that is under way.
      const settleThis = once(async () => {
        timers.forEach(clearTimeout)
        await end(await look()).catch(failed)
        if (watched.get(gitDir)?.settle === settleThis) watched.delete(gitDir)
      })
      const last = looksAfterMs.length - 1
      const timers = looksAfterMs.map((ms, at) =>
        setTimeout(() => void (at === last ? settleThis() : look()), ms).unref(),
      )
      watched.set(gitDir, { settle: settleThis, timers })
    },
    settle,
    dispose() {
      for (const { timers } of watched.values()) timers.forEach(clearTimeout)
      watched.clear()
    },
  }
}
