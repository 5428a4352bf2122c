import { renameSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { readOutsideFileSync } from '#backend/foundation/files/outside-files.ts'
import { listOwnFiles } from '#backend/foundation/files/own-files.ts'
import { ancestorsOf } from '#backend/git/paths.ts'
import { maxIndexBytes } from '#backend/git/process/copy-index.ts'
import {
  compareIndexes,
  dropMarks,
  findRacy,
  findTakenBack,
  isAsSeen,
  parseIndex,
  storeStats,
  submoduleMode,
  type IndexFile,
  type PlacedFile,
} from './index-file.ts'
import {
  allocateFiles,
  factsOf,
  findLateWords,
  holdFiles,
  placeOf,
  statsOf,
  swapFiles,
  takeBackFiles,
  type FileStep,
  type Swap,
  type SwapRefusal,
} from './swap-files.ts'

/** A repository without a commit may have none. */
const readIndex = (path: string): Buffer =>
  statSync(path, { throwIfNoEntry: false }) ? readOutsideFileSync(path, { maxBytes: maxIndexBytes }) : Buffer.alloc(0)

/** Gets the file that was staged, or none. */
export interface ChosenFile {
  /** With one character for each byte. */
  path: string
  /** What was there when somebody last looked. */
  facts?: string | null
  /** The file is as it should be, whatever becomes of its entry. */
  stays?: boolean
  /** Gets none. On a disk that doesn't tell case apart, the file of another path would lie ready under its name. */
  goes?: boolean
}

export interface PlanJob {
  root: string
  /** Has the index as it was, and the draft of the next one. */
  folder: string
  hashLength: number
  /**
   * The files to bring in. Without them, the files follow the index. What `facts` names is already known to be there.
   */
  chosen: readonly ChosenFile[] | undefined
  besides: readonly ChosenFile[]
}

interface Plan {
  steps: FileStep[]
  refused?: SwapRefusal
  /** The tracked files that may be edited: only git can tell, by the index `plain`. */
  doubtful: string[]
}

/** Finds what stands at each path that is to change, and what lies ready for it. Changes nothing. */
function planSwap({ root, folder, hashLength, chosen, besides }: PlanJob): Plan {
  const own = new Set(listOwnFiles().flatMap((path) => statSync(path, { throwIfNoEntry: false })?.ino ?? []))
  const steps: FileStep[] = []
  const refuse = (because: SwapRefusal['because'], path: string) => ({
    steps: [],
    refused: { because, path },
    doubtful: [],
  })
  const look = (path: string) => {
    const stats = statsOf(placeOf(root, path))
    if (stats && own.has(Number(stats.ino))) throw new Error(`${path} is one of Orvane's own files`)
    return stats
  }
  const old = parseIndex(readIndex(`${folder}/before`), hashLength)
  const tracked = new Set(besides.length > 0 ? old.entries.map(({ path }) => path) : [])
  for (const { path, facts, stays, goes } of chosen ?? besides) {
    if (stays) continue
    const ready = goes ? undefined : statsOf(placeOf(`${folder}/next`, path))
    const there = look(path)
    // A folder gives way once it is empty: its files may all be going.
    const isFile = there !== undefined && !there.isDirectory()
    if (!chosen && facts === undefined && isFile && !tracked.has(path)) return refuse('in-the-way', path)
    const seen = facts === undefined ? (isFile ? factsOf(there) : null) : facts
    steps.push({ path, seen, next: ready && !ready.isDirectory() ? factsOf(ready) : null })
  }
  if (chosen) return { steps, doubtful: findDoubtful(folder, old, [], new Set(chosen.map(({ path }) => path))) }

  const settled = new Set(besides.map(({ path }) => path))
  const differences = compareIndexes(old, parseIndex(readIndex(`${folder}/draft`), hashLength))
  const added: string[] = []
  const doubtful: string[] = []
  for (const { path, before: last, next: now } of differences) {
    if (settled.has(path)) continue
    const there = look(path)
    const isFile = there !== undefined && !there.isDirectory()
    // What is in a submodule is its own affair: only its empty folder comes and goes.
    if (now?.mode === submoduleMode) {
      if (isFile && last) steps.push({ path, seen: factsOf(there), next: null })
      if (!last || isFile) steps.push({ path, seen: null, next: 'folder 0 0 0' })
      continue
    }
    if (!now && last?.mode === submoduleMode) {
      if (there?.isDirectory()) steps.push({ path, seen: factsOf(there), next: null })
      continue
    }
    // One that was left out of a sparse checkout, and is there all the same, follows too.
    const ready = now && (there || !now.isSkipped) ? statsOf(placeOf(`${folder}/next`, path)) : undefined
    if (now && !ready) {
      // Git has none ready for a file that a sparse checkout leaves out. Somebody has put one there.
      if (now.isSkipped && last && isFile) return refuse('edited-meanwhile', path)
      continue
    }
    if (!now && last?.isSkipped && !there) continue
    steps.push({ path, seen: isFile ? factsOf(there) : null, next: ready ? factsOf(ready) : null })
    if (isFile && !last) added.push(path)
    if (isFile && last && !isAsSeen(old, last, there)) doubtful.push(path)
  }
  // On a disk that doesn't tell case apart, a file may be in its own way.
  const going = new Set(steps.flatMap(({ seen, next }) => (next === null && seen !== null ? [seen] : [])))
  const goingPaths = new Set(steps.flatMap(({ path, next }) => (next === null ? [path] : [])))
  const folders = new Map<string, boolean>()
  for (const step of steps) {
    if (step.next === null) continue
    if (step.seen !== null && added.includes(step.path)) {
      if (!going.has(step.seen)) return refuse('in-the-way', step.path)
      step.seen = null
    }
    for (const above of ancestorsOf(step.path)) {
      const isFree = folders.getOrInsertComputed(above, () => statsOf(placeOf(root, above))?.isDirectory() !== false)
      if (!isFree && !goingPaths.has(above)) return refuse('in-the-way', above)
    }
  }

  return { steps, doubtful: findDoubtful(folder, old, doubtful) }
}

/**
 * Adds the files that are as new as the index: the next one is newer, and git would believe an edit of the same size
 * unchanged from then on. `settled` are those that change whatever they are.
 */
function findDoubtful(
  folder: string,
  old: IndexFile,
  edited: Iterable<string>,
  settled: ReadonlySet<string> = new Set(),
): string[] {
  if (old.bytes.length === 0) return []
  const { atime, mtime, mtimeNs } = statSync(`${folder}/before`, { bigint: true })
  const racy = findRacy(old, mtimeNs).filter((path) => !settled.has(path))
  const doubtful = new Set([...edited, ...racy])
  if (doubtful.size > 0) {
    dropMarks(old)
    // Most gits compare times by the second, and would miss an edit of the same size.
    storeStats(old, new Map([...doubtful].map((path) => [path, undefined])))
    writeFileSync(`${folder}/plain`, old.bytes)
    utimesSync(`${folder}/plain`, atime, mtime)
  }
  return [...doubtful]
}

/**
 * As old as our last look for edits. Git would look at all other files as well, to keep what it has found out: where the index
 * is locked, it leaves that.
 */
export const lookMarkOf = (folder: string) => `${folder}/plain.lock`

export interface SwapJob {
  swap: Swap
  hashLength: number
  /** Files that are not what the next index has, whatever their times say. */
  edited: readonly string[]
}

const readyJournalOf = (folder: string) => `${folder}/journal`

/** What takes long on a busy disk, before anybody waits. The journal says nothing yet, since it has another name. */
function makeReady({ folder, steps, journal }: Pick<Swap, 'folder' | 'steps'> & { journal: string }): void {
  writeFileSync(readyJournalOf(folder), journal, { mode: 0o600, flush: true })
  allocateFiles({ folder, steps })
}

/** Changes the files, and leaves the next index, which knows them, in our folder. */
function carryOut({ swap, hashLength, edited }: SwapJob): { refused?: SwapRefusal } {
  utimesSync(readyJournalOf(swap.folder), swap.time / 1000, swap.time / 1000)
  renameSync(readyJournalOf(swap.folder), `${swap.folder}/journal.json`)
  const outcome = swapFiles(swap)
  if ('refused' in outcome) return outcome
  try {
    const index = parseIndex(readIndex(`${swap.folder}/draft`), hashLength)
    const placed = swap.steps.flatMap(({ path, next: ready }): [string, PlacedFile][] => {
      const stats = outcome.stats.get(path)
      const [, , size = '0', time = '0'] = ready?.split(' ') ?? []
      return stats && ready ? [[path, { stats, written: { size: BigInt(size), time: BigInt(time) } }]] : []
    })
    storeStats(index, new Map([...placed, ...edited.map((path) => [path, undefined] as const)]))
    // A crash may come before anybody knows whether this is the index by now.
    writeFileSync(`${swap.folder}/after`, index.bytes)
    writeFileSync(`${swap.folder}/index`, index.bytes)
    // Git believes a file unchanged that is older than the index, by the second. What somebody has written after our last look
    // may have the second of that.
    const look = statSync(lookMarkOf(swap.folder))
    utimesSync(`${swap.folder}/index`, look.atime, look.mtime)
  } catch (err) {
    takeBackFiles(swap)
    throw err
  }
  return {}
}

interface TakenBackJob {
  folder: string
  gitDir: string
  hashLength: number
}

function findLostEntries({ folder, gitDir, hashLength }: TakenBackJob): string[] {
  const [now, after] = [readIndex(`${gitDir}/index`), readIndex(`${folder}/after`)]
  if (now.equals(after)) return []
  const [before, changed, current] = [readIndex(`${folder}/before`), after, now].map((bytes) =>
    parseIndex(bytes, hashLength),
  )
  return findTakenBack(before!, changed!, current!)
}

/** Work on many files at once, which would hold up the event loop. */
export const swapJobs = { planSwap, makeReady, carryOut, takeBackFiles, findLateWords, findLostEntries, holdFiles }

export type SwapJobs = typeof swapJobs
