import { cp, lstat, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, extname, join, relative, resolve } from 'node:path'
import { ChunkByStringLengthIterator, ChunkIterator } from '#common/collections/iterators.ts'
import { finiteNumberOf, parseJson, recordOf, textOf } from '#common/json/read.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { TrashOutcome } from '../services.ts'
import { runDesktopScript } from './desktop-script.ts'

const macScript = `
  let moved = 0
  for (const path of input) {
    const failure = Ref()
    const url = $.NSURL.fileURLWithPath(path)
    if (!$.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError(url, null, failure)) {
      return JSON.stringify({ moved, failure: ObjC.unwrap(failure[0].localizedDescription) })
    }
    moved++
  }
  return JSON.stringify({ moved })`

const windowsScript = `Add-Type -AssemblyName Microsoft.VisualBasic
$moved = 0
$failure = $null
# On other drives Windows would delete for good, and say nothing.
$drivesWithBin = [IO.DriveInfo]::GetDrives() | Where-Object { $_.DriveType -eq 'Fixed' } | ForEach-Object { $_.Name }
try {
  foreach ($path in $given) {
    if ([IO.Path]::GetPathRoot($path) -notin $drivesWithBin) { throw "Windows has no Recycle Bin for $path" }
    $kind = if (Test-Path -LiteralPath $path -PathType Container) { 'DeleteDirectory' } else { 'DeleteFile' }
    [Microsoft.VisualBasic.FileIO.FileSystem]::$kind($path, 'OnlyErrorDialogs', 'SendToRecycleBin')
    $moved++
  }
} catch { $failure = $_.Exception.Message }
ConvertTo-Json @{ moved = $moved; failure = $failure } -Compress`

/** Windows gives a script no more than 32,767 characters, and each backslash of a path counts twice. */
const maxScriptInput = 12_000

/**
 * Moves files and folders to the trash, from where the person can take them back: in order, up to the first that it
 * refuses. Starting a script takes longer than all that it moves, so each gets as many as it can hold. Only the trash of Linux
 * can be told another origin than where a thing lies.
 */
export async function moveToTrash(paths: readonly string[], origins?: readonly string[]): Promise<TrashOutcome> {
  const places = paths.map((path) => resolve(path))
  const batches =
    process.platform === 'linux' ? [places] : new ChunkByStringLengthIterator(places, maxScriptInput, '"",'.length)
  let moved = 0
  for (const batch of batches) {
    const outcome = await (process.platform === 'linux' ? moveToTrashFolder(batch, { origins }) : moveByScript(batch))
    moved += outcome.moved
    if (outcome.failure !== undefined) return { moved, failure: outcome.failure }
  }
  return { moved }
}

async function moveByScript(paths: readonly string[]): Promise<TrashOutcome> {
  const script = process.platform === 'darwin' ? macScript : windowsScript
  const { exitCode, stdout, stderr } = await runDesktopScript(script, paths)
  const answer = exitCode === 0 ? recordOf(parseJson(stdout)) : undefined
  const moved = finiteNumberOf(answer?.moved) ?? 0
  return moved === paths.length ? { moved } : { moved, failure: textOf(answer?.failure) ?? stderr.trim() }
}

export interface TrashPlace {
  home?: string
  env?: NodeJS.ProcessEnv
  now?: Date
  /** The places where the things are to come back to, in their order. */
  origins?: readonly string[]
}

/** Where one thing goes, once its note is written. */
interface Reservation {
  path: string
  target: string
  note: string
}

/** Waiting for a disk takes most of the time, so the notes of so many are written side by side. */
const notesAtOnce = 64

/** The trash of Linux desktops: `files/NAME` holds the thing, `info/NAME.trashinfo` where it came from and when. */
export async function moveToTrashFolder(paths: readonly string[], place: TrashPlace = {}): Promise<TrashOutcome> {
  const reserve = createReserver(place)
  let moved = 0
  const things = paths.map((path, at) => ({ path, from: resolve(place.origins?.[at] ?? path) }))
  for (const batch of new ChunkIterator(things, notesAtOnce)) {
    const reservations = await Promise.allSettled(batch.map(reserve))
    try {
      for (const reservation of reservations) {
        if (reservation.status === 'rejected') throw reservation.reason
        await move(reservation.value.path, reservation.value.target)
        moved++
      }
    } catch (err) {
      const unused = reservations.slice(moved % notesAtOnce).filter((one) => one.status === 'fulfilled')
      await Promise.all(unused.map(({ value }) => removeUnusedNote(value)))
      return { moved, failure: errorMessage(err) }
    }
  }
  return { moved }
}

function createReserver({ home = homedir(), env = process.env, now = new Date() }: TrashPlace) {
  const homeTrash = join(env.XDG_DATA_HOME || join(home, '.local/share'), 'Trash')
  const trashes = new Map<string, Promise<{ top: string | null; folder: string }>>()
  const copies = new Map<string, number>()

  async function findTrash(path: string, dev: number) {
    await mkdir(homeTrash, { recursive: true, mode: 0o700 })
    // Another disk has a trash of its own, so that nothing needs copying.
    const diskTrash = (await lstat(homeTrash)).dev === dev ? null : await openDiskTrash(path, dev)
    const trash = diskTrash ?? { top: null, folder: homeTrash }
    for (const name of ['files', 'info']) await mkdir(join(trash.folder, name), { recursive: true, mode: 0o700 })
    return trash
  }

  return async ({ path, from }: { path: string; from: string }): Promise<Reservation> => {
    const { dev } = await lstat(path)
    const { top, folder } = await trashes.getOrInsertComputed(`${dev} ${dirname(from)}`, () => findTrash(from, dev))
    const origin = top === null ? from : relative(top, from)
    const info = `[Trash Info]\nPath=${encodeURI(origin).replaceAll('#', '%23').replaceAll('?', '%3F')}\nDeletionDate=${localTime(now)}\n`
    const name = await reserveName(folder, basename(from), info, copies)
    return { path, target: join(folder, 'files', name), note: join(folder, 'info', `${name}.trashinfo`) }
  }
}

/** `.Trash` is the administrator's, for everyone; without a proper one each person has a folder of their own. */
async function openDiskTrash(path: string, dev: number): Promise<{ top: string; folder: string } | null> {
  let top = dirname(path)
  for (let above = dirname(top); above !== top && (await lstat(above)).dev === dev; above = dirname(top)) top = above
  const uid = process.getuid?.() ?? 0
  const shared = await lstat(join(top, '.Trash')).catch(() => null)
  const isProper = shared?.isDirectory() && (shared.mode & 0o1000) !== 0
  for (const folder of [...(isProper ? [join(top, '.Trash', `${uid}`)] : []), join(top, `.Trash-${uid}`)]) {
    await mkdir(folder, { mode: 0o700 }).catch(() => {})
    const found = await lstat(folder).catch(() => null)
    if (found?.isDirectory() && found.uid === uid) return { top, folder }
  }
  return null
}

const isThere = async (path: string) => (await lstat(path).catch(() => null)) !== null

/**
 * Deletes the note of a thing that is not in the trash. One that is there must keep its note, without which nobody
 * finds it.
 */
async function removeUnusedNote({ note, target }: Reservation): Promise<void> {
  if (!(await isThere(target))) await rm(note, { force: true })
}

/**
 * Writing the note first, and only if there is none, keeps a name from being given twice. `copies` has the last number
 * that was tried for each name: a project has thousands of files called `index.ts`.
 */
async function reserveName(trash: string, wanted: string, info: string, copies: Map<string, number>): Promise<string> {
  const ending = extname(wanted)
  for (;;) {
    const copy = (copies.get(wanted) ?? 0) + 1
    copies.set(wanted, copy)
    const name = copy === 1 ? wanted : `${basename(wanted, ending)}.${copy}${ending}`
    // Another program may have lost the note of what lies there, and a move would take its place.
    if (await isThere(join(trash, 'files', name))) continue
    try {
      await writeFile(join(trash, 'info', `${name}.trashinfo`), info, { flag: 'wx', mode: 0o600 })
      return name
    } catch (err) {
      if ((err as NodeJS.ErrnoException).code !== 'EEXIST') throw err
    }
  }
}

async function move(from: string, to: string): Promise<void> {
  try {
    await rename(from, to)
  } catch (err) {
    if ((err as NodeJS.ErrnoException).code !== 'EXDEV') throw err
    try {
      await cp(from, to, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true })
    } catch (failure) {
      await rm(to, { recursive: true, force: true })
      throw failure
    }
    await rm(from, { recursive: true })
  }
}

function localTime(date: Date): string {
  return new Date(date.getTime() - date.getTimezoneOffset() * 60_000).toISOString().slice(0, 19)
}
