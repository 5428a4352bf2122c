/*
 * Opens, verifies and marks runtimes that lie published in folders named after the digest of their
 * manifest. `verifyPublishedRuntime` goes from the manifest to the runtime's identity, then to the
 * file tree and, unless this process has hashed the same files before, to their content.
 * `checkUsability` judges by the manifest alone and clears the condemned mark, which
 * `setCondemned` sets or clears by replacing the manifest file. Defects of a runtime are thrown as
 * `RuntimeVerificationError`, so that callers can tell them from failures of the file system.
 */
import { randomUUID } from 'node:crypto'
import { lstat, open, readdir, realpath, rename, rm, utimes } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { parseJson } from '#common/json/read.ts'
import { isMissing, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { manifestFileName } from './entry-path.ts'
import { RuntimeVerificationError } from './errors.ts'
import { readBoundedMetadata, syncFolder } from './files.ts'
import {
  canonicalManifest,
  digestOfManifest,
  foldersOf,
  isSha256,
  parseManifest,
  type RuntimeManifest,
} from './manifest.ts'
import { hashFile } from './stage-file.ts'

export const maxManifestBytes = 16_777_216

/** What identifies a file that was hashed, so that a later look sees whether it is still the same. */
export interface FileFacts {
  path: string
  mtimeMs: number
  size: number
  /**
   * The permission bits only, without the type of file.
   */
  mode: number
}

export interface VerifiedRuntime {
  digest: string
  /**
   * The real path, with links resolved, so it may differ from the folder that was passed in.
   */
  runtimePath: string
  manifest: RuntimeManifest
}

/**
 * Fails unless the folder holds exactly the files that the manifest lists. Their content is checked by
 * `verifyPublishedRuntime`.
 */
async function verifyTree(folder: string, manifest: RuntimeManifest): Promise<FileFacts[]> {
  // Includes the folders in between: an entry `a/b/c` allows both `a` and `a/b`.
  const folders = new Set(foldersOf(manifest.entries))
  // The modes become numbers, such as `755` to 0o755, to compare with those of the file system.
  // Each file found is taken out of the map, so what is left after the walk is missing.
  const modes = new Map(manifest.entries.map(({ path, mode }) => [path, parseInt(mode, 8)]))
  const facts: FileFacts[] = []

  const walk = async (relativeFolder: string): Promise<void> => {
    // The order must be the same on each walk, because the facts are later compared as one text.
    for (const name of (await readdir(join(folder, relativeFolder))).toSorted()) {
      const path = relativeFolder ? `${relativeFolder}/${name}` : name
      // `lstat` describes a link itself; `stat` would follow it and report its target as an
      // ordinary file or folder.
      const found = await lstat(join(folder, path))
      if (found.isSymbolicLink()) throw new RuntimeVerificationError(`published runtime contains a link: ${path}`)
      if (found.isDirectory()) {
        if (!folders.has(path)) {
          throw new RuntimeVerificationError(`published runtime contains an unlisted directory: ${path}`)
        }
        await walk(path)
      } else if (!found.isFile()) {
        throw new RuntimeVerificationError(`published runtime contains a non-file: ${path}`)
      } else if (path !== manifestFileName) {
        const expected = modes.get(path)
        if (expected === undefined) {
          throw new RuntimeVerificationError(`published runtime contains an unlisted file: ${path}`)
        }
        const mode = found.mode & 0o777
        // Windows keeps no more of a mode than whether the file may be written.
        if (process.platform !== 'win32' && mode !== expected) {
          throw new RuntimeVerificationError(`published runtime mode mismatch for ${path}`)
        }
        modes.delete(path)
        facts.push({ path, mtimeMs: found.mtimeMs, size: found.size, mode })
      }
    }
  }
  await walk('')
  // Undefined when the map is empty, that is, when every listed file was found.
  const [missing] = modes.keys()
  if (missing !== undefined) throw new RuntimeVerificationError(`published runtime is missing file: ${missing}`)
  return facts
}

export async function openPublishedRuntime(folder: string): Promise<{ absolute: string; manifest: RuntimeManifest }> {
  // A link to a folder is refused too. Links further up in the path are allowed and get resolved
  // below.
  if (!(await lstat(folder)).isDirectory()) {
    throw new RuntimeVerificationError('published runtime must be a real directory')
  }
  const absolute = await realpath(folder)
  // Only a missing manifest is a defect of the runtime; other read errors are passed on as they
  // are.
  const bytes = await readBoundedMetadata(join(absolute, manifestFileName), maxManifestBytes).catch((err: unknown) => {
    throw isMissing(err) ? new RuntimeVerificationError('runtime manifest is missing') : err
  })
  const value = parseJson(bytes.toString())
  if (value === undefined) throw new RuntimeVerificationError('runtime manifest is not valid JSON')
  try {
    return { absolute, manifest: parseManifest(value) }
  } catch (err) {
    // The parser throws plain errors. Without this change of type, `checkUsability` would fail on
    // a malformed manifest instead of calling the runtime unusable.
    throw new RuntimeVerificationError((err as Error).message)
  }
}

/**
 * With a manifest, only its digest is compared; with a digest, the folder must also bear it as its
 * name.
 */
type Expected = { expectedManifest: RuntimeManifest } | { expectedDigest: string }

/**
 * Remembers which files were hashed, by folder: an executable has 150 MB, and is checked whenever a back end takes over
 * an Orbiter.
 */
const hashed = new Map<string, string>()

/** Fails unless every byte of the runtime is the same as when it was published. */
export async function verifyPublishedRuntime(
  folder: string,
  { allowCondemned = false, ...expected }: Expected & { allowCondemned?: boolean },
): Promise<VerifiedRuntime> {
  const { absolute, manifest } = await openPublishedRuntime(folder)
  if (manifest.condemned && !allowCondemned) throw new RuntimeVerificationError('published runtime is condemned')
  const digest = digestOfManifest(manifest)
  if ('expectedManifest' in expected) {
    if (digest !== digestOfManifest(expected.expectedManifest)) {
      throw new RuntimeVerificationError('published runtime manifest does not match the expected manifest')
    }
  } else requireIdentity(absolute, digest, expected.expectedDigest)

  // Condemning a runtime doesn't change these facts: the digest leaves the mark out and the walk
  // records nothing about the manifest file. So the files needn't be hashed again for it.
  const facts = JSON.stringify([digest, await verifyTree(absolute, manifest)])
  if (hashed.get(absolute) !== facts) {
    for (const entry of manifest.entries) {
      const { sha256 } = await hashFile(join(absolute, entry.path), entry.path)
      if (sha256 === entry.sha256) continue
      throw new RuntimeVerificationError(`published runtime content mismatch for ${entry.path}`)
    }
    // Reached only when all files matched, so a failed check is never remembered as a good one.
    hashed.set(absolute, facts)
  }
  return { digest, runtimePath: absolute, manifest }
}

function requireIdentity(folder: string, digest: string, expectedDigest: string): void {
  // A malformed expectation is the caller's mistake and not a defect of the runtime, hence the
  // plain error.
  if (!isSha256(expectedDigest)) throw new Error('expected runtime digest must be a lowercase SHA-256 digest')
  if (digest === expectedDigest && basename(folder) === expectedDigest) return
  throw new RuntimeVerificationError('published runtime does not match its trusted digest and path identity')
}

/** Whether an existing runtime can be used again. Its time of use is renewed then, and it is no longer condemned. */
export async function checkUsability(
  folder: string,
  digest: string,
): Promise<{ identity: string | undefined; usable: boolean }> {
  // Device and inode numbers can exceed what a `number` holds exactly; rounded, two folders could
  // get the same identity.
  const found = await unlessMissing(lstat(folder, { bigint: true }))
  if (!found) return { identity: undefined, usable: false }
  const identity = `${found.dev}:${found.ino}`
  let manifest: RuntimeManifest
  try {
    ;({ manifest } = await openPublishedRuntime(folder))
  } catch (err) {
    // The identity is returned even so, to tell which folder was judged unusable.
    if (err instanceof RuntimeVerificationError) return { identity, usable: false }
    throw err
  }
  if (digestOfManifest(manifest) !== digest) return { identity, usable: false }
  if (manifest.condemned) await setCondemned(folder, digest, false)
  const now = new Date()
  // A time that can't be renewed doesn't make the runtime unusable.
  await utimes(folder, now, now).catch(() => {})
  return { identity, usable: true }
}

/**
 * Replaces the manifest by a rename, so a reader finds either the old or the new one, whole. Fails
 * when the folder isn't the runtime of this digest, and does nothing when the mark is already as
 * wanted.
 */
export async function setCondemned(
  folder: string,
  digest: string,
  condemned: boolean,
  { createId = randomUUID }: { createId?: () => string } = {},
): Promise<void> {
  const { absolute, manifest } = await openPublishedRuntime(folder)
  requireIdentity(absolute, digestOfManifest(manifest), digest)
  // A manifest without the field counts as not condemned.
  if (Boolean(manifest.condemned) === condemned) return
  const id = createId()
  // The id becomes part of a file name, so nothing but a plain UUID may get in, above all no
  // slashes.
  if (!/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/.test(id)) {
    throw new Error('random UUID source returned an invalid UUID')
  }
  // Lies next to the runtime's folder, because `verifyTree` would refuse it inside as an unlisted
  // file.
  const draft = join(absolute, '..', `.manifest-condemn-${digest}-${id}.tmp`)
  try {
    await writeManifest(draft, { ...manifest, condemned })
    await rename(draft, join(absolute, manifestFileName))
  } catch (err) {
    await rm(draft, { force: true })
    throw err
  }
  await syncFolder(absolute)
}

export async function writeManifest(path: string, manifest: RuntimeManifest): Promise<void> {
  // `wx` fails when the file exists, so nothing is ever overwritten here.
  const file = await open(path, 'wx', 0o600)
  try {
    // The canonical form omits a mark that is false, so a revived runtime gets back the manifest
    // text it had before it was condemned.
    await file.writeFile(`${canonicalManifest(manifest)}\n`)
    // Brings the content to the disk before the caller goes on, for example to rename the file
    // over the present manifest.
    await file.sync()
  } finally {
    await file.close()
  }
}
