import { readdir, rename, rm, stat, writeFile } from 'node:fs/promises'
import { z } from 'zod'
import { parseJson } from '#common/json/read.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideFile, readOutsideText } from '#backend/foundation/files/outside-files.ts'
import {
  awaitSign,
  describeOwnWork,
  hasEnded,
  isElsewhere,
  isSilent,
  parseWorkOwner,
} from '#backend/foundation/processes/work-owner.ts'
import { maxIndexBytes } from '#backend/git/process/copy-index.ts'
import { holdsIndexLock, lockMarkOf, releaseIndexLock, takeIndexLock } from './index-lock.ts'
import { bringLateWords, takeBack, type DoneChange } from './late-words.ts'
import { copyOperation } from './operation-files.ts'
import { closeOwnIndex, ownIndexOf, workerOf } from './own-index.ts'
import type { Place } from './place.ts'
import { checkOut, readRefs, type RunGit } from './ref-moves.ts'
import type { SwapThread } from './swap-thread.ts'
import { placeIndex } from './whole-index.ts'

const facts = z.string().nullable()

const journalSchema = z.object({
  version: z.literal(1),
  reason: z.string(),
  steps: z.array(z.object({ path: z.string(), seen: facts, next: facts })),
  time: z.number(),
  /** The time of the file counts instead: the text lay on the disk earlier. */
  isDated: z.boolean().optional(),
  moves: z.array(z.object({ ref: z.string(), from: facts, to: facts })),
  head: z.string().optional(),
  followsIndex: z.boolean(),
  hasOperation: z.boolean().default(false),
})

/** What a change is about to do, written before anybody can see any of it. */
export type Journal = z.infer<typeof journalSchema>

export const changeFolderPrefix = 'orvane-change-'
const folderName = new RegExp(String.raw`^\.?${changeFolderPrefix}\d+-`)

/** Lists the folders of changes that are under way, or were cut off. */
export async function listChangeFolders({ root, gitDir }: Pick<Place, 'root' | 'gitDir'>): Promise<string[]> {
  const lists = [gitDir, root].map(async (parent) => {
    const names = (await unlessMissing(readdir(parent))) ?? []
    return names.filter((name) => folderName.test(name)).map((name) => `${parent}/${name}`)
  })
  return (await Promise.all(lists)).flat()
}

export const writeOwner = async (folder: string) => writeFile(ownerOf(folder), JSON.stringify(await describeOwnWork()))

const readOwner = async (file: string) => parseWorkOwner((await unlessMissing(readOutsideText(file))) ?? '')

/** Whoever works on a change shows it by the time of its lock. */
const readSign = async (folder: string) =>
  ((await unlessMissing(stat(lockMarkOf(folder)))) ?? (await unlessMissing(stat(folder))))?.mtimeMs

/** Until it is known whether somebody elsewhere still works on a half change. */
export async function awaitOwner(folder: string): Promise<void> {
  const owner = await readOwner(ownerOf(folder))
  if (owner && !isElsewhere(owner)) return
  const isHalf = async () => (await isThere(journalOf(folder))) && !(await isThere(doneMarkOf(folder)))
  await awaitSign(async () => ((await isHalf()) ? readSign(folder) : undefined))
}

/** Whether nobody works on the change any more. The caller leaves out its own that are under way. */
async function isAbandoned(folder: string): Promise<boolean> {
  const [owner, worker] = await Promise.all([ownerOf(folder), workerOf(folder)].map(readOwner))
  if (!owner || isElsewhere(owner)) return isSilent(await readSign(folder))
  // A commit that waits for its hooks is made all the same.
  if (worker && !(await hasEnded(worker))) return false
  return owner.pid === process.pid || hasEnded(owner)
}

/**
 * Finishes a change that a crash has cut off where its refs have moved, and takes it back where they haven't. It can be cut
 * off itself: what is done already is passed over.
 */
export async function finishCutOffChange(
  folder: string,
  place: Place,
  {
    git,
    thread,
    removeFolder,
  }: Pick<DoneChange, 'git'> & {
    thread: SwapThread
    /** Never fails: a git that our predecessor has started may still write there. */
    removeFolder: (folder: string) => Promise<void>
  },
): Promise<'finished' | 'taken back' | 'left' | 'whole but for words that lie in its folder'> {
  const { root, gitDir } = place
  const text = await unlessMissing(readOutsideText(journalOf(folder), maxIndexBytes))
  const journal = journalSchema.safeParse(parseJson(text ?? '')).data
  if (!(await isAbandoned(folder))) return 'left'
  const mark = lockMarkOf(folder)
  const isLocked = await holdsIndexLock(gitDir, mark)
  if (!journal) {
    // The lock goes first: without its mark, nobody would know it for ours.
    if (await isThere(ownIndexOf(folder))) await closeOwnIndex({ place, folder, git, thread })
    else if (isLocked) await releaseIndexLock(gitDir, mark)
    await removeFolder(folder)
    return 'taken back'
  }

  const { steps, moves, head, reason, followsIndex, hasOperation, isDated } = journal
  const dated = isDated ? await unlessMissing(stat(journalOf(folder))) : undefined
  const time = dated?.mtimeMs ?? journal.time
  const swap = { root, folder, steps, time }
  let isTakenBack = false
  let hasWordsLeft = false
  if (await isThere(doneMarkOf(folder))) {
    if (isLocked) await releaseIndexLock(gitDir, mark)
  } else {
    // Somebody may have removed the lock by hand, and gone on working.
    if (!isLocked && !(await takeIndexLock(gitDir, mark)))
      throw new Error(`${gitDir}/index.lock is held by another git`)
    const hasNextIndex = await isSameFile(`${gitDir}/index`, `${folder}/after`)
    const hasMoved = moves.length > 0 ? await haveMoved(git(), moves) : hasNextIndex
    if (hasMoved) {
      const isUnused = isLocked || hasNextIndex
      if (head !== undefined && isUnused) await checkOut(git(), head, reason)
      if (hasOperation && isUnused) await copyOperation(`${folder}/operation`, gitDir, git())
      await writeFile(doneMarkOf(folder), '')
    } else {
      hasWordsLeft = (await takeBack(thread, { swap, git })).length > 0
      if (hasNextIndex && (await isThere(`${folder}/before`))) await placeIndex(`${folder}/before`, gitDir)
      await rm(journalOf(folder))
      isTakenBack = true
    }
    // Where that failed, as at a file that a program holds open, it stays locked: somebody would commit the half.
    await releaseIndexLock(gitDir, mark)
  }
  if (!isTakenBack) {
    await bringLateWords(thread, { swap, followsIndex, git }).catch(() => (hasWordsLeft = true))
  }
  if (hasWordsLeft) {
    await keepChangeFolder(folder)
    return 'whole but for words that lie in its folder'
  }
  await removeFolder(folder)
  return isTakenBack ? 'taken back' : 'finished'
}

/** The process that makes the change. */
export const ownerOf = (folder: string) => `${folder}/owner.json`

export const journalOf = (folder: string) => `${folder}/journal.json`

/** Is there once index, files and refs are changed. Whatever they are later, nothing is taken back any more. */
export const doneMarkOf = (folder: string) => `${folder}/done`

export const isThere = async (path: string) => (await unlessMissing(stat(path))) !== undefined

/** Without its journal, whatever is left of the folder is of no meaning to the next start. */
export async function removeChangeFolder(folder: string): Promise<void> {
  await rm(journalOf(folder), { force: true })
  await rm(folder, { recursive: true, force: true })
}

/**
 * Keeps the folder of a change that has what somebody wrote and could not be merged. No later change may fail because
 * of it.
 */
export async function keepChangeFolder(folder: string): Promise<string> {
  await rm(journalOf(folder), { force: true })
  const kept = folder.replace(changeFolderPrefix, 'orvane-kept-')
  await rename(folder, kept)
  return kept
}

/** All of them move together, so one tells. Somebody may have gone on from there, or may have moved it elsewhere before us. */
async function haveMoved(git: RunGit, [move]: Journal['moves']): Promise<boolean> {
  if (!move) return false
  const now = (await readRefs(git, [move.ref])).get(move.ref) ?? null
  const { from, to } = move
  if (now === to || now === null || to === null) return now === to
  const isIn = (one: string, other: string) =>
    git(['merge-base', '--is-ancestor', one, other]).then(
      () => true,
      () => false,
    )
  // Of a branch that goes back, a later commit has both.
  const isPassed = from !== null && (await isIn(to, from)) && (await isIn(from, now))
  return !isPassed && isIn(to, now)
}

async function isSameFile(one: string, other: string): Promise<boolean> {
  const read = (path: string) => unlessMissing(readOutsideFile(path, { maxBytes: maxIndexBytes }))
  const [a, b] = await Promise.all([read(one), read(other)])
  return a !== undefined && b !== undefined && a.equals(b)
}
