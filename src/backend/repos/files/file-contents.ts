/*
 * Reads file contents for a comparison, from the working tree or from git's blobs, and gives each
 * as text, binary or too large. A request is first turned into one or two revisions; `readFiles`
 * then sends the uncommitted one to the disk and every other to `git cat-file`. Both ways end in a
 * map by path, from which the two sides of each file are joined again in the order of the request.
 * Pictures kept by Git LFS are looked up only on the blob side.
 */
import { readlink, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import type { FileContent, FileContents, FileContentsRequest } from '#common/git/file-contents.ts'
import { mimeTypeOf } from '#common/files/mime-types.ts'
import { stagedRevision, uncommittedRevision } from '#common/git/revisions.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { resolveComparison } from '../diffs/comparison.ts'
import { runGit } from '../facade/run-git.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { looksBinary } from './content-probe.ts'
import { validateFilePath } from './file-choice.ts'
import { resolveWorktreeFilePath } from './worktree-paths.ts'

/**
 * The limit is inclusive: a file of exactly 5,242,880 bytes is still read, one byte more gives
 * `tooLarge`. It holds for files, blobs and LFS objects alike.
 */
const maxContentBytes = 5 * 1024 * 1024
/** What git has of a file that Git LFS keeps. */
const lfsPointer =
  /^version https:\/\/git-lfs\.github\.com\/spec\/v1\n(?:.+\n)*?oid sha256:(([\da-f]{2})([\da-f]{2})[\da-f]{60})\n/

/** The files of one side by path; one that the side lacks is left out. */
type Side = Map<string, FileContent | undefined>

function toContent(path: string, bytes: Uint8Array): FileContent {
  if (!looksBinary(bytes)) return { kind: 'text', text: new TextDecoder().decode(bytes) }
  // Only pictures carry their bytes along; of other binary content the length is all that is told.
  const isPicture = mimeTypeOf(path).startsWith('image/')
  return { kind: 'binary', byteLength: bytes.length, ...(isPicture && { base64: bytes.toBase64() }) }
}

/** A picture that was checked out or committed here lies beside git's own objects. */
async function readLfsPicture(
  lib: GitLibrary,
  repo: RepositoryHandle,
  path: string,
  content: FileContent,
): Promise<FileContent> {
  // The pattern's inner groups are the folders: an id that begins with `ab12` lies at
  // `lfs/objects/ab/12/` under its full name. Without a match the empty array leaves `id`
  // undefined, and the content goes back as it came.
  const [, id, ...folders] = (content.kind === 'text' && lfsPointer.exec(content.text)) || []
  if (!id || !mimeTypeOf(path).startsWith('image/')) return content
  const file = join(await lib.provider.findCommonGitDir(repo.path), 'lfs/objects', ...folders, id)
  const bytes = await readOutsideFile(file, { maxBytes: maxContentBytes }).catch(() => undefined)
  const picture = bytes && toContent(path, bytes)
  // When the object can't be read, or its bytes look like text, the pointer's own text stays the
  // content.
  return picture?.kind === 'binary' ? picture : content
}

/** Reads both sides of each file as they are stored, with no text conversion: an edit starts from this text. */
export async function readFileContents(
  lib: GitLibrary,
  repo: RepositoryHandle,
  request: FileContentsRequest,
): Promise<FileContents[]> {
  const { files } = request
  // Every path, old ones included, is checked before git or the disk is asked for anything.
  for (const { path, oldPath } of files) [path, oldPath ?? path].forEach(validateFilePath)
  const { from, rev } = await sidesOf(repo, request)
  const readSide = (revision: string, paths: string[]) => readFiles(lib, repo, revision, paths)
  // An added file has no old side and a deleted one no new side, so neither is looked up there. A
  // renamed file is sought under its old name.
  const oldPaths = files.filter(({ status }) => status !== 'added').map(({ path, oldPath }) => oldPath ?? path)
  const newPaths = files.filter(({ status }) => status !== 'deleted').map(({ path }) => path)
  const [before, after] = await Promise.all([from ? readSide(from, oldPaths) : undefined, readSide(rev, newPaths)])
  // Null stands for a side that has no such file, and for every old side when the request has no
  // `from`.
  return files.map(({ path, oldPath, status }) => ({
    path,
    ...(oldPath !== undefined && { oldPath }),
    oldContent: (status !== 'added' && before?.get(oldPath ?? path)) || null,
    newContent: (status !== 'deleted' && after.get(path)) || null,
  }))
}

const readFiles = (lib: GitLibrary, repo: RepositoryHandle, revision: string, paths: string[]): Promise<Side> =>
  revision === uncommittedRevision ? readWorkingFiles(repo, paths) : readBlobs(lib, repo, revision, paths)

/** Undefined where the revision has no such text. */
export async function readText(
  lib: GitLibrary,
  repo: RepositoryHandle,
  revision: string,
  path: string,
): Promise<string | undefined> {
  const content = (await readFiles(lib, repo, revision, [path])).get(path)
  return content?.kind === 'text' ? content.text : undefined
}

async function sidesOf(repo: RepositoryHandle, source: FileContentsRequest): Promise<{ from?: string; rev: string }> {
  switch (source.kind) {
    case undefined:
    case 'unstaged':
      return { from: stagedRevision, rev: uncommittedRevision }
    case 'staged':
      return { from: (await resolveComparison(repo, { kind: 'working' })).from, rev: stagedRevision }
    case 'worktree':
      // Without `from` there is nothing to compare with, so only the files on the disk are read.
      return { rev: uncommittedRevision }
    default:
      return resolveComparison(repo, source)
  }
}

/** As for git, the content of a link is its target. */
async function readWorkingFiles(repo: RepositoryHandle, paths: readonly string[]): Promise<Side> {
  const root = await realpath(repo.path)
  const read = async (path: string): Promise<FileContent | undefined> => {
    const { target, stats } = await resolveWorktreeFilePath(root, path, 'read')
    // This has to come before the check for a plain file, which a link would fail.
    if (stats?.isSymbolicLink()) return { kind: 'text', text: await readlink(target) }
    if (!stats?.isFile()) return undefined
    if (stats.size > maxContentBytes) return { kind: 'tooLarge', byteLength: stats.size }
    // The limit is given again because the file may have grown since its size was taken.
    return toContent(path, await readOutsideFile(target, { maxBytes: maxContentBytes }))
  }
  const side: Side = new Map()
  for (const path of paths) side.set(path, await unlessMissing(read(path)))
  return side
}

/** The sizes come first, so that a huge file is never read. */
async function readBlobs(lib: GitLibrary, repo: RepositoryHandle, rev: string, paths: string[]): Promise<Side> {
  if (paths.length === 0) return new Map()
  const ids =
    rev === stagedRevision
      ? await repo.revision.getBlobIds(paths, 'index')
      : new Map((await repo.revision.getTreeForRevision(rev, { paths })).map(({ path, oid }) => [path, oid]))
  const catFile = async (mode: string, oids: readonly string[]) => {
    const stdin = oids.map((oid) => `${oid}\n`).join('')
    // With no ids git isn't started at all, for example for the second call when every blob is too
    // large.
    return stdin
      ? (await runGit(lib, repo.path, ['cat-file', mode], { stdin, encoding: 'buffer' })).stdout
      : Buffer.of()
  }

  const facts = String(await catFile('--batch-check', [...new Set(paths.flatMap((path) => ids.get(path) ?? []))]))
  // Only lines about blobs match. An id that git reports as missing or as another type drops out
  // here, and its path ends up undefined.
  const sizes = new Map(Array.from(facts.matchAll(/^(\w+) blob (\d+)$/gm), ([, oid, size]) => [oid!, Number(size)]))
  // Git answers in the order of its input, so the loop below must walk the same map in the same
  // order.
  const output = await catFile(
    '--batch',
    [...sizes.keys()].filter((oid) => sizes.get(oid)! <= maxContentBytes),
  )
  const contents = new Map<string | undefined, FileContent>()
  // Offset in bytes where the next blob's line of facts begins. With a 40-digit id and the content
  // `abc`, that line ends at 47, the content spans 48 to 50, and the next blob starts at 52.
  let at = 0
  for (const [oid, byteLength] of sizes) {
    if (byteLength > maxContentBytes) {
      // This blob was not asked for, so it has no place in the output and `at` must not move.
      contents.set(oid, { kind: 'tooLarge', byteLength })
      continue
    }
    // Each blob stands between a line of facts and a line break.
    const start = output.indexOf('\n', at) + 1
    const path = paths.find((each) => ids.get(each) === oid) ?? ''
    const content = toContent(path, output.subarray(start, start + byteLength))
    contents.set(oid, await readLfsPicture(lib, repo, path, content))
    at = start + byteLength + 1
  }
  // Paths with the same id share one content. A path without an id looks up undefined, which is
  // never a key as `sizes` holds only matched ids.
  return new Map(paths.map((path) => [path, contents.get(ids.get(path))]))
}
