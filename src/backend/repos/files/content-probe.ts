import { readlink } from 'node:fs/promises'
import type { ContentKind } from '#common/git/file-contents.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { isRepositoryRelative } from './file-choice.ts'
import { resolveWorktreeFilePath } from './worktree-paths.ts'

/** As far as git looks for a zero byte. */
const sniffLength = 8000
const binaryName =
  /\.(?:png|jpe?g|gif|webp|avif|bmp|ico|icns|tiff?|heic|psd|pdf|zip|gz|tgz|bz2|xz|zst|7z|rar|tar|jar|class|exe|dll|so|dylib|o|a|node|wasm|pyc|woff2?|ttf|otf|eot|mp[34]|m4a|wav|ogg|flac|mov|avi|mkv|webm|sqlite3?)$/i

export const hasBinaryName = (path: string): boolean => binaryName.test(path)

export const looksBinary = (bytes: Uint8Array): boolean => bytes.subarray(0, sniffLength).includes(0)

/** `worktreeRoot` is a real path. A link is never followed: its text is its target. */
export async function probeFileContent(worktreeRoot: string, relativePath: string): Promise<ContentKind> {
  if (!isRepositoryRelative(relativePath)) return 'unavailable'
  try {
    const { target, stats } = await resolveWorktreeFilePath(worktreeRoot, relativePath, 'read')
    if (stats?.isSymbolicLink()) return (await readlink(target)) === '' ? 'unavailable' : 'text'
    if (!stats?.isFile()) return 'unavailable'
    await using file = await openOutsideFile(target)
    const { size, ino } = await file.stat()
    // It was swapped since the guard saw it, perhaps for a link.
    if (ino !== stats.ino) return 'unavailable'
    if (size === 0) return 'empty'
    if (hasBinaryName(relativePath)) return 'binary'
    const start = Buffer.concat(await file.createReadStream({ end: sniffLength - 1, autoClose: false }).toArray())
    return start.length === 0 ? 'empty' : looksBinary(start) ? 'binary' : 'text'
  } catch {
    // An agent may delete or replace the file at any moment.
    return 'unavailable'
  }
}
