import { closeSync, constants, fstatSync, openSync, readFileSync, statSync, type BigIntStats } from 'node:fs'
import { open, realpath, stat, type FileHandle } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { CodedError } from '#common/server/coded-error.ts'
import { unlessMissing } from './error-codes.ts'
import { isOwnDisk } from './own-disks.ts'
import { listOwnFiles } from './own-files.ts'

/** A file that is there, but of no use for what was asked. */
export const fileRefusal = (message: string) => new CodedError('file_refused', message, { kind: 'invalid' })

const ownFileRefusal = (path: string) =>
  new CodedError('file_refused', `${path} is one of Orvane's own data files, and can't be opened while Orvane runs.`, {
    kind: 'forbidden',
  })

const tooLarge = (path: string, maxBytes: number) =>
  new CodedError('file_too_large', `${path} is larger than ${maxBytes} bytes.`, { kind: 'too-large' })

/** The largest text file that is read: far more than settings, rules or git's lists ever take. */
const maxTextBytes = 64 * 1024 * 1024
const unknownSizeBytes = 16 * 1024

/** Handles of our own files, opened because a path changed between check and open. Closing one would drop the locks. */
const neverClosed: FileHandle[] = []

/**
 * Opens a path that came from a page, an agent, a tool or a repository. It must be a regular file, because opening a pipe
 * waits for its other end and a device never ends. And it must be none of our own files, under whatever name: closing any
 * descriptor of a database drops all locks that this process holds on it.
 *
 * `write` creates a missing file and truncates none. Failures of the file system pass as they are.
 */
export const openOutsideFile = async (path: string, access: 'read' | 'write' = 'read'): Promise<FileHandle> =>
  (await openChecked(path, access)).file

/** `openOutsideFile` that also tells the size. The path may be bytes, since not every file name is valid text. */
async function openChecked(path: string | Buffer, access: 'read' | 'write', seen?: BigIntStats) {
  const look = async () => stat(path, { bigint: true })
  const found = seen ?? (await (access === 'read' ? look() : unlessMissing(look())))
  if (!found) await refuseOwnName(path.toString())
  else if (!found.isFile()) throw fileRefusal('Not a regular file')
  else if (isOwnFile(found)) throw ownFileRefusal(path.toString())

  const flags = access === 'read' ? constants.O_RDONLY : constants.O_WRONLY | constants.O_CREAT
  const file = await open(path, flags | (constants.O_NONBLOCK ?? 0))
  const opened = await file.stat({ bigint: true })
  if (opened.isFile() && ((found && isSameFile(found, opened)) || !isOwnFile(opened)))
    return { file, size: Number(opened.size) }
  if (opened.isFile()) {
    neverClosed.push(file)
    throw ownFileRefusal(path.toString())
  }
  await file.close()
  throw fileRefusal('Not a regular file')
}

const smallBytes = 64 * 1024
/** When reading one small file in place takes longer than this, files are read on other threads for a while. */
const longestStopMs = 5
const slowForMs = 30_000
/** Until this time of `performance.now()`, files are read on other threads. */
let isSlowUntil = -Infinity

/**
 * Reads a small file without leaving the thread. The read itself takes microseconds, but each of its six steps costs a
 * hundred of them on the way to another thread and back. So once the disk has answered the first step, the others are
 * made in place. Answers nothing where that may take long.
 */
function readInPlace(path: string | Buffer, { size, blocks, dev }: BigIntStats, maxBytes: number): Buffer | undefined {
  // Without blocks, there may be nothing to read yet, as in `/proc`, or the content has to be downloaded first.
  const startedAt = performance.now()
  if (blocks === 0n || size > smallBytes || startedAt < isSlowUntil || !isOwnDisk(dev)) return undefined
  const content = readOutsideFileSync(path, { maxBytes })
  const now = performance.now()
  if (now - startedAt > longestStopMs) isSlowUntil = now + slowForMs
  return content
}

/** The whole content, by the rules of `openOutsideFile`. A larger file is refused with the code `file_too_large`. */
export async function readOutsideFile(path: string | Buffer, { maxBytes }: { maxBytes: number }): Promise<Buffer> {
  const found = await stat(path, { bigint: true })
  const small = readInPlace(path, found, maxBytes)
  if (small) return small
  const { file, size } = await openChecked(path, 'read', found)
  await using _open = file
  if (size > maxBytes) throw tooLarge(path.toString(), maxBytes)
  // The file may grow meanwhile, and those of `/proc` report no size at all.
  let content = Buffer.allocUnsafeSlow(size > 0 ? size + 1 : unknownSizeBytes)
  let length = 0
  while (length <= maxBytes) {
    const { bytesRead } = await file.read(content, length)
    length += bytesRead
    if (bytesRead === 0 || length === size) break
    if (length === content.length) content = Buffer.concat([content], length * 2)
  }
  if (length > maxBytes) throw tooLarge(path.toString(), maxBytes)
  return content.subarray(0, length)
}

/** `readOutsideFile` for UTF-8 text. */
export const readOutsideText = async (path: string, maxBytes = maxTextBytes): Promise<string> =>
  (await readOutsideFile(path, { maxBytes })).toString('utf8')

/** `openOutsideFile` for callers that can't wait. Answers a descriptor to read from, which the caller closes. */
export function openOutsideFileSync(path: string | Buffer): number {
  const found = statSync(path, { bigint: true })
  if (!found.isFile()) throw fileRefusal('Not a regular file')
  if (isOwnFile(found)) throw ownFileRefusal(path.toString())

  const file = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  const opened = fstatSync(file, { bigint: true })
  if (opened.isFile() && (isSameFile(found, opened) || !isOwnFile(opened))) return file
  // The path changed between check and open. Our own file stays open, because closing it would drop the locks.
  if (opened.isFile()) throw ownFileRefusal(path.toString())
  closeSync(file)
  throw fileRefusal('Not a regular file')
}

/** `readOutsideFile` for callers that can't wait. */
export function readOutsideFileSync(path: string | Buffer, { maxBytes }: { maxBytes: number }): Buffer {
  const file = openOutsideFileSync(path)
  try {
    if (fstatSync(file).size > maxBytes) throw tooLarge(path.toString(), maxBytes)
    return readFileSync(file)
  } finally {
    closeSync(file)
  }
}

/** `readOutsideText` for callers that can't wait. */
export const readOutsideTextSync = (path: string, maxBytes = maxTextBytes): string =>
  readOutsideFileSync(path, { maxBytes }).toString('utf8')

/** Replaces the content in place, by the rules of `openOutsideFile`. On a full disk the old content stays. */
export async function writeOutsideFile(path: string, content: string | Uint8Array): Promise<void> {
  await using file = await openOutsideFile(path, 'write')
  const bytes = typeof content === 'string' ? Buffer.from(content) : content
  const { size } = await file.stat()
  const write = async (from: number, end: number) => {
    for (let at = from; at < end;) at += (await file.write(bytes, at, end - at, at)).bytesWritten
  }
  try {
    // First what needs new room: the rest only takes the place of the old.
    await write(size, bytes.length)
  } catch (err) {
    await file.truncate(size)
    throw err
  }
  await write(0, Math.min(size, bytes.length))
  await file.truncate(bytes.length)
}

/**
 * Fails when the path is one of our own files. For callers that rename over, remove or copy a path without opening it
 * here.
 */
export async function refuseOwnFile(path: string): Promise<void> {
  const found = await unlessMissing(stat(path, { bigint: true }))
  if (!found) await refuseOwnName(path)
  else if (isOwnFile(found)) throw ownFileRefusal(path)
}

/**
 * Refuses a path on the list of our own files although nothing is there yet: a database takes a journal for its own
 * that somebody else created beside it.
 */
async function refuseOwnName(path: string): Promise<void> {
  const folder = await unlessMissing(realpath(dirname(path)))
  if (folder && listOwnFiles().includes(join(folder, basename(path)))) throw ownFileRefusal(path)
}

const isSameFile = (one: BigIntStats, other: BigIntStats) => one.ino === other.ino && one.dev === other.dev

function isOwnFile(found: BigIntStats): boolean {
  return listOwnFiles().some((path) => {
    const own = statSync(path, { bigint: true, throwIfNoEntry: false })
    return own !== undefined && isSameFile(own, found)
  })
}
