/*
 * Reads the manifest that a reference names and checks it twice, by the hash of its bytes and by
 * the digest of its parsed content. Reads are shared as promises, so callers that ask at the same
 * time wait for the same one and get the same object. Only the first caller's `step` is timed.
 */
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { parseJson } from '#common/json/read.ts'
import { RuntimeSourceMismatchError } from './errors.ts'
import { readBoundedMetadata } from './files.ts'
import { digestOfManifest, isSha256, parseManifest, type RuntimeManifest } from './manifest.ts'
import { maxManifestBytes } from './published-runtime.ts'
import type { RuntimeRef } from './runtime-index.ts'
import type { TimeStep } from './timed-step.ts'

/** Reads manifests of the application, each of them once. */
export type ReadSourceManifest = (
  sourceRoot: string,
  ref: RuntimeRef | undefined,
  step: string,
) => Promise<RuntimeManifest>

export function createSourceManifests(timeStep: TimeStep): ReadSourceManifest {
  const reads = new Map<string, Promise<RuntimeManifest>>()
  return async (sourceRoot, ref, step) => {
    if (!ref || !isSha256(ref.manifestSha256) || !isSha256(ref.runtimeDigest)) {
      throw new Error('Missing orbiter adapter manifest')
    }
    // A NUL can't occur in a path, so different parts never join to the same key.
    const key = [sourceRoot, ref.manifest, ref.manifestSha256].join('\0')
    let read = reads.get(key)
    if (!read) {
      read = timeStep(step, () => readManifest(join(sourceRoot, ref.manifest), ref))
      reads.set(key, read)
      // A failed read is forgotten, so that a later call tries again; callers that already wait
      // still get the error. The comparison keeps a newer read under the same key from being
      // dropped.
      read.catch(() => reads.get(key) === read && reads.delete(key))
    }
    return read
  }
}

async function readManifest(path: string, { manifestSha256, runtimeDigest }: RuntimeRef): Promise<RuntimeManifest> {
  const bytes = await readBoundedMetadata(path, maxManifestBytes)
  // The hash covers the raw bytes and is checked before anything is parsed.
  if (createHash('sha256').update(bytes).digest('hex') !== manifestSha256) {
    throw new RuntimeSourceMismatchError('Orbiter adapter manifest hash mismatch')
  }
  const manifest = parseManifest(parseJson(bytes.toString()))
  if (digestOfManifest(manifest) !== runtimeDigest) {
    throw new RuntimeSourceMismatchError('Orbiter runtime digest mismatch')
  }
  return manifest
}
