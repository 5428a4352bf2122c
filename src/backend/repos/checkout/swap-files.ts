import {
  cpSync,
  linkSync,
  lstatSync,
  lutimesSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmdirSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
  type BigIntStats,
  type PathLike,
} from 'node:fs'
import { posix } from 'node:path'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { renameWhenFreeSync } from '#backend/foundation/files/rename-when-free.ts'
import { ancestorsOf } from '#backend/git/paths.ts'

/** One path that gets another file, or none. Paths have one character for each byte, and are relative to the root. */
export interface FileStep {
  path: string
  /** What is there now; null when nothing is. */
  seen: string | null
  /** What lies ready below `next`: a file, a link, or a folder for a submodule. */
  next: string | null
}

export interface Swap {
  root: string
  /** Ours, on the file system of the root. `next` has what is to come, `kept` what was there, by the step's number. */
  folder: string
  steps: readonly FileStep[]
  /** When the files get their places, in milliseconds. */
  time: number
}

export interface SwapRefusal {
  because: 'edited-meanwhile' | 'in-the-way'
  path: string
}

class Refused extends Error {
  readonly refusal: SwapRefusal

  constructor(because: SwapRefusal['because'], path: string) {
    super(`${path}: ${because}`)
    this.refusal = { because, path }
  }
}

export const isAscii = (text: string) => !/[^\0-\x7f]/.test(text)

/** Not every name is UTF-8. */
export const placeOf = (root: string, path: string): PathLike =>
  isAscii(path) ? `${root}/${path}` : Buffer.concat([Buffer.from(`${root}/`), Buffer.from(path, 'latin1')])

export function statsOf(path: PathLike): BigIntStats | undefined {
  try {
    return lstatSync(path, { bigint: true, throwIfNoEntry: false })
  } catch (err) {
    // A file stands where one of its folders would be, or a link that leads to itself.
    if (['ENOTDIR', 'ELOOP'].includes(codeOf(err) ?? '')) return undefined
    throw err
  }
}

/** Tells a file from every other, and from itself after a write. */
export const factsOf = (stats: BigIntStats): string => {
  const kind = stats.isSymbolicLink() ? 'link' : stats.isDirectory() ? 'folder' : 'file'
  return `${kind} ${stats.ino} ${stats.size} ${stats.mtimeNs}`
}

const kindOf = (facts: string) => facts.slice(0, facts.indexOf(' '))
const withoutNumber = (facts: string) => facts.replace(/ \d+/, '')
const withoutTime = (facts: string) => facts.slice(0, facts.lastIndexOf(' '))

const keptPlace = ({ folder }: Swap, step: number) => `${folder}/kept/${step}`

/**
 * Gives every path its next file: all, or none. Whoever reads meanwhile finds the old file or the new one, whole. What was
 * there stays under a second name, so that words which somebody wrote into it in the same moment are not lost.
 */
export function swapFiles(swap: Swap): { stats: Map<string, BigIntStats> } | { refused: SwapRefusal } {
  const { root, steps } = swap
  try {
    const removed: string[] = []
    steps.forEach(({ path, seen, next }, step) => {
      if (next !== null || seen === null) return
      const place = placeOf(root, path)
      if (kindOf(seen) === 'folder') return removeFolder(place)
      if (!tryMoving(place, keptPlace(swap, step))) return
      removed.push(path)
      if (!isKept(swap, step, seen)) throw new Refused('edited-meanwhile', path)
    })
    pruneFolders(root, removed)

    const stats = new Map<string, BigIntStats>()
    const folders = new Set<string>()
    steps.forEach(({ path, seen, next }, step) => {
      if (next === null) return
      makeFolders(root, path, folders)
      const place = placeOf(root, path)
      if (kindOf(next) === 'folder') return makeFolder(place, path)
      const ready = placeOf(`${swap.folder}/next`, path)
      // Tools that build what changed go by its time.
      lutimesSync(ready, swap.time / 1000, swap.time / 1000)
      if (seen === null) placeNew(ready, place, path, swap.time)
      else {
        giveSecondName(place, keptPlace(swap, step), path)
        if (!isKept(swap, step, seen) && !tryKeepingItself(swap, step, seen))
          throw new Refused('edited-meanwhile', path)
        renameWhenFreeSync(ready, place)
      }
      stats.set(path, lstatSync(place, { bigint: true }))
    })
    const [late] = findLateWords(swap)
    if (late !== undefined) throw new Refused('edited-meanwhile', steps[late]!.path)
    return { stats }
  } catch (err) {
    takeBackFiles(swap)
    if (err instanceof Refused) return { refused: err.refusal }
    throw err
  }
}

/**
 * Ext4 finds a new file its room on the disk when that takes the place of another, which takes longer than all else of a swap.
 * So each takes the place of a file of ours first, before anybody waits.
 */
export function allocateFiles({ folder, steps }: Pick<Swap, 'folder' | 'steps'>): void {
  if (process.platform !== 'linux') return
  const replaced = `${folder}/replaced`
  writeFileSync(replaced, '')
  for (const { path, seen, next } of steps) {
    if (seen === null || next === null || kindOf(next) !== 'file') continue
    const ready = placeOf(`${folder}/next`, path)
    renameSync(ready, replaced)
    try {
      linkSync(replaced, ready)
    } catch {
      // Without second names it is no ext4.
      return renameSync(replaced, ready)
    }
  }
  unlinkSync(replaced)
}

const isKept = (swap: Swap, step: number, seen: string) => {
  const kept = statsOf(keptPlace(swap, step))
  // A link has no second name, and gets a copy.
  return kept !== undefined && (factsOf(kept) === seen || (kindOf(seen) === 'link' && kept.isSymbolicLink()))
}

/**
 * In a container, a second name of a file from its image may have another number, as if it were another file. Then the file
 * itself moves.
 */
function tryKeepingItself(swap: Swap, step: number, seen: string): boolean {
  const kept = keptPlace(swap, step)
  const now = statsOf(kept)
  if (!now || withoutNumber(factsOf(now)) !== withoutNumber(seen)) return false
  unlinkSync(kept)
  renameSync(placeOf(swap.root, swap.steps[step]!.path), kept)
  return isKept(swap, step, seen)
}

/** Whether a file is still as the swap has left it. */
export function isPlaced({ time }: Pick<Swap, 'time'>, next: string, now: BigIntStats): boolean {
  // A new link is made in its place.
  const isSame = kindOf(next) === 'link' ? now.isSymbolicLink() : withoutTime(factsOf(now)) === withoutTime(next)
  return isSame && Math.abs(Number(now.mtimeMs) - time) <= 1
}

/** The steps whose old file somebody has written to since it was replaced. */
export function findLateWords(swap: Swap): number[] {
  return swap.steps.flatMap(({ seen }, step) => {
    const kept = seen === null ? undefined : statsOf(keptPlace(swap, step))
    return kept?.isFile() && factsOf(kept) !== seen ? [step] : []
  })
}

/**
 * Puts back what was there. Answers the steps where somebody has written into the new file since: that stays, and the old
 * one is left in `kept`.
 */
export function takeBackFiles(swap: Swap): number[] {
  const { root, steps } = swap
  const edited: number[] = []
  const added: string[] = []
  let failure: unknown
  // On Windows, one file that a program holds open must not keep the others away.
  const each = (work: (one: FileStep, step: number) => void) =>
    steps.forEach((one, step) => {
      try {
        work(one, step)
      } catch (err) {
        failure ??= err
      }
    })
  const isOurs = (next: string, now: BigIntStats) => isPlaced(swap, next, now)
  // First whatever came, since it may stand in the way of what was there.
  each(({ path, seen, next }, step) => {
    if (next === null || kindOf(next) === 'folder') return
    const place = placeOf(root, path)
    const now = statsOf(place)
    if (seen === null) {
      if (!now || !isOurs(next, now)) return
      unlinkSync(place)
      added.push(path)
      return
    }
    const kept = keptPlace(swap, step)
    const old = statsOf(kept)
    if (!old) return
    if (!now || isOurs(next, now)) renameWhenFreeSync(kept, place)
    // It was not replaced yet.
    else if (now.ino === old.ino || old.isSymbolicLink()) unlinkSync(kept)
    else edited.push(step)
  })
  pruneFolders(root, added)
  each(({ path, seen, next }, step) => {
    if (next !== null || seen === null) return
    const place = placeOf(root, path)
    if (kindOf(seen) === 'folder') {
      mkdirSync(place, { recursive: true })
      return
    }
    const kept = keptPlace(swap, step)
    if (!statsOf(kept)) return
    if (statsOf(place)) return void edited.push(step)
    makeFolders(root, path, new Set())
    renameWhenFreeSync(kept, place)
  })
  if (failure !== undefined) throw failure
  return edited
}

/** False when the file is gone already. */
function tryMoving(from: PathLike, to: string): boolean {
  try {
    renameWhenFreeSync(from, to)
    return true
  } catch (err) {
    if (['ENOENT', 'ENOTDIR'].includes(codeOf(err) ?? '')) return false
    throw err
  }
}

function giveSecondName(place: PathLike, kept: string, path: string): void {
  try {
    // Not every system links a link itself.
    if (lstatSync(place).isSymbolicLink()) symlinkSync(readlinkSync(place, 'buffer'), kept)
    else linkSync(place, kept)
  } catch (err) {
    if (codeOf(err) === 'ENOENT') throw new Refused('edited-meanwhile', path)
    // Without second names, such as on exFAT, the file is away for a moment. A copy would miss late words.
    renameSync(place, kept)
  }
}

/** Never takes the place of what somebody has made there. */
function placeNew(ready: PathLike, place: PathLike, path: string, time: number): void {
  const there = statsOf(place)
  if (there?.isDirectory()) removeEmptyFolders(Buffer.from(place as string))
  try {
    if (lstatSync(ready).isSymbolicLink()) {
      symlinkSync(readlinkSync(ready, 'buffer'), place)
      lutimesSync(place, time / 1000, time / 1000)
    } else linkSync(ready, place)
    unlinkSync(ready)
  } catch (err) {
    if (codeOf(err) === 'EEXIST' || statsOf(place)) throw new Refused('in-the-way', path)
    renameSync(ready, place)
  }
}

function makeFolder(place: PathLike, path: string): void {
  const there = statsOf(place)
  if (there && !there.isDirectory()) throw new Refused('in-the-way', path)
  if (!there) mkdirSync(place)
}

/** A link in the place of a folder may lead out of the checkout. */
function makeFolders(root: string, path: string, known: Set<string>): void {
  for (const folder of [...ancestorsOf(path)].toSorted((one, other) => one.length - other.length)) {
    if (known.has(folder)) continue
    makeFolder(placeOf(root, folder), folder)
    known.add(folder)
  }
}

function removeFolder(place: PathLike): void {
  try {
    rmdirSync(place)
  } catch {
    // Something is left in it.
  }
}

/** Removes empty folders, also such that lie within each other: to git, they are not there. */
function removeEmptyFolders(folder: Buffer): void {
  for (const entry of readdirSync(folder, { encoding: 'buffer', withFileTypes: true })) {
    if (!entry.isDirectory()) return
    removeEmptyFolders(Buffer.concat([folder, Buffer.from('/'), entry.name]))
  }
  removeFolder(folder)
}

/** Git keeps no empty folders. */
function pruneFolders(root: string, removed: readonly string[]): void {
  const folders = new Set(removed.flatMap((path) => [...ancestorsOf(path)]))
  for (const folder of [...folders].toSorted((one, other) => other.length - one.length))
    removeFolder(placeOf(root, folder))
}

export interface HeldFile {
  /** The second name; undefined where there is no file. */
  name: string | undefined
  /** Tells whether it is still the same file. */
  facts: string | null
}

/** The second names end like the first ones. */
export function holdFiles({
  folder,
  root,
  paths,
}: {
  folder: string
  root: string
  paths: readonly string[]
}): HeldFile[] {
  return paths.map((path, at) => {
    const place = `${root}/${path}`
    const there = statsOf(place)
    if (!there || there.isDirectory()) return { name: undefined, facts: null }
    const name = `${folder}/held/${at}/${posix.basename(path)}`
    mkdirSync(posix.dirname(name), { recursive: true })
    copyName(place, name, there)
    return { name, facts: factsOf(there) }
  })
}

function copyName(from: PathLike, to: PathLike, there: BigIntStats): void {
  try {
    if (there.isSymbolicLink()) symlinkSync(readlinkSync(from, 'buffer'), to)
    else linkSync(from, to)
  } catch {
    cpSync(from.toString(), to.toString())
  }
}

/** What stands at each path now. */
export const lookAtFiles = (root: string, paths: readonly string[]): { path: string; facts: string | null }[] =>
  paths.map((path) => {
    const there = statsOf(placeOf(root, path))
    return { path, facts: there && !there.isDirectory() ? factsOf(there) : null }
  })

/** For a file that git is to change: lays it ready, and answers what was there. Git writes no file in place. */
export function copyInto(folder: string, root: string, path: string): string | null {
  const place = placeOf(root, path)
  const there = statsOf(place)
  if (!there || there.isDirectory()) return null
  mkdirSync(placeOf(folder, posix.dirname(path)), { recursive: true })
  copyName(place, placeOf(folder, path), there)
  return factsOf(there)
}
