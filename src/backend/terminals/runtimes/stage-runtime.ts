/*
 * Puts a runtime together in a staging folder and publishes it with a single rename to the folder
 * named by its digest. Staging and discarding the same digest both run under that digest's lock,
 * and half-done work lies under a leftover prefix, never under the digest itself. A published
 * runtime that is found unusable is first discarded, which a lease prevents.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import { manifestFileName } from './entry-path.ts'
import { RuntimeVerificationError } from './errors.ts'
import { syncFolder } from './files.ts'
import { isDigestLeased } from './lease-files.ts'
import { digestOfManifest, type RuntimeManifest } from './manifest.ts'
import { checkUsability, writeManifest } from './published-runtime.ts'
import { withRuntimeLock } from './runtime-lock.ts'
import { stageFile, type PackedSource } from './stage-file.ts'

/** Prefixes for the names of files and folders that aren't complete, or are being deleted. */
export const leftoverPrefixes = ['.staging-', '.discard-', '.manifest-condemn-']

export interface StageRuntimeOptions {
  sourceRoot: string
  runtimeRoot: string
  manifest: RuntimeManifest
  packed: ReadonlyMap<string, PackedSource>
}

export interface StagedRuntime {
  digest: string
  runtimePath: string
  manifest: RuntimeManifest
}

/** Publishes a runtime under its digest, unless it is there already. */
export async function stageRuntime(options: StageRuntimeOptions): Promise<StagedRuntime> {
  const { sourceRoot, runtimeRoot, manifest, packed } = options
  const digest = digestOfManifest(manifest)
  const runtimePath = join(runtimeRoot, digest)
  const staged = { digest, runtimePath, manifest }
  // Without the lock, so that the common case of a runtime that is already there doesn't wait for
  // anybody.
  if ((await checkUsability(runtimePath, digest)).usable) return staged

  return withRuntimeLock(runtimeRoot, digest, async () => {
    // Checked again, because another holder of the lock may have published or replaced it since
    // the first look.
    const { identity, usable } = await checkUsability(runtimePath, digest)
    if (usable) return staged
    if (identity && (await discardLocked(runtimeRoot, digest)) === 'kept') {
      throw new RuntimeVerificationError(`published runtime ${digest} is damaged and may be in use`)
    }
    // Within the runtime root, so that the rename below stays on one file system. The random part
    // keeps attempts for the same digest apart.
    const stagingFolder = join(runtimeRoot, `${leftoverPrefixes[0]}${digest}-${randomUUID()}`)
    try {
      await mkdir(stagingFolder, { mode: 0o700 })
      for (const entry of manifest.entries) await stageFile({ sourceRoot, stagingFolder, entry, packed })
      // The manifest comes after all files, each of which `stageFile` has checked against its
      // entry.
      await writeManifest(join(stagingFolder, manifestFileName), { ...manifest, condemned: false })
      await renameWhenFree(stagingFolder, runtimePath)
    } catch (err) {
      // An error of the cleanup is swallowed, so that the caller sees why the staging failed.
      await rm(stagingFolder, { recursive: true, force: true }).catch(() => {})
      throw err
    }
    // Makes the rename itself durable. When this fails, the call fails although the runtime is
    // already in its place.
    await syncFolder(runtimeRoot)
    return staged
  })
}

export type DiscardOutcome = 'kept' | 'removed'

/** Deletes a published runtime, unless a lease may need it. */
export function discardRuntime(runtimeRoot: string, digest: string): Promise<DiscardOutcome> {
  return withRuntimeLock(runtimeRoot, digest, () => discardLocked(runtimeRoot, digest))
}

/** `discardRuntime` for a caller that holds the runtime's lock. */
export async function discardLocked(runtimeRoot: string, digest: string): Promise<DiscardOutcome> {
  // The answer holds only as long as the lock does, so the caller must keep it until the rename is
  // done.
  if (await isDigestLeased(runtimeRoot, digest)) return 'kept'
  // In one step, so that nobody ever meets half of it.
  const aside = join(runtimeRoot, `${leftoverPrefixes[1]}${digest}-${randomUUID()}`)
  // Fails when nothing is published under the digest. Once it succeeds the digest's name is free,
  // even if the deletion after it breaks off.
  await rename(join(runtimeRoot, digest), aside)
  await rm(aside, { recursive: true, force: true })
  return 'removed'
}
