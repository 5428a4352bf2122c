import { constants } from 'node:fs'
import { lstat, mkdir, open, realpath, type FileHandle } from 'node:fs/promises'
import { dirname, join } from 'node:path'

/** Flags for opening files. Windows only has the first; the others count as 0 in a sum of flags there. */
const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants

/** Opens a file that must be neither a link, which could lead elsewhere, nor a pipe, which could block the caller. */
export async function openRegularFile(path: string, describeOther: () => string): Promise<FileHandle> {
  if (!(await lstat(path)).isFile()) throw new Error(describeOther())
  const file = await open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK)
  if ((await file.stat()).isFile()) return file
  await file.close()
  throw new Error(describeOther())
}

/** Reads a small file as a whole. A file that is larger, or that somebody is writing, is refused. */
export async function readBoundedMetadata(path: string, maxBytes: number): Promise<Buffer> {
  const file = await open(path, O_RDONLY | O_NONBLOCK)
  try {
    const facts = await file.stat()
    if (!facts.isFile() || facts.size > maxBytes) throw new Error('Invalid orbiter metadata size')
    const bytes = Buffer.alloc(facts.size + 1)
    let length = 0
    for (;;) {
      const { bytesRead } = await file.read(bytes, length, bytes.length - length)
      length += bytesRead
      if (length > facts.size) throw new Error('Orbiter metadata changed while it was read')
      if (bytesRead === 0) return bytes.subarray(0, length)
    }
  } finally {
    await file.close()
  }
}

/** Whether a path is a folder without links in it, so that all below it really lies there. */
export async function isRealFolder(path: string): Promise<boolean> {
  return (await lstat(path)).isDirectory() && (await realpath(path)) === path
}

/** Whether a path is such a folder and only the current user may enter it. */
export async function isPrivateFolder(path: string): Promise<boolean> {
  const facts = await lstat(path)
  if (!facts.isDirectory()) return false
  const uid = process.getuid?.()
  return uid === undefined || (facts.uid === uid && (facts.mode & 0o077) === 0)
}

/** Makes the names in a folder survive a loss of power. */
export async function syncFolder(path: string): Promise<void> {
  if (process.platform === 'win32') return
  const folder = await open(path)
  await folder.sync().finally(() => folder.close())
}

/** The real path of a runtime root, since the home may lie behind a link. The root is created when it doesn't exist. */
export async function openRuntimeRoot(runtimeRoot: string): Promise<string> {
  await mkdir(runtimeRoot, { recursive: true, mode: 0o700 })
  return realpath(runtimeRoot)
}

/** Fails when a folder between `root` and the file is a link, or no folder. */
export async function requireRealFolders(root: string, relativePath: string): Promise<void> {
  for (let folder = dirname(relativePath); folder !== '.'; folder = dirname(folder)) {
    if (!(await lstat(join(root, folder))).isDirectory()) {
      throw new Error(`runtime source lies behind something else than a folder: ${folder}`)
    }
  }
}
