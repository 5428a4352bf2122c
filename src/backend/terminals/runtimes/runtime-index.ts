/*
 * Reads the index of the runtimes that the application brings, and accepts it only for the
 * platform and architecture of this process. The bytes are read up to a limit, parsed as JSON and
 * checked against one schema; whatever fails there ends in the same error. What passes is handed
 * on with its two records turned into maps.
 */
import { join } from 'node:path'
import { z } from 'zod'
import { parseJson } from '#common/json/read.ts'
import { requireEntryPath } from './entry-path.ts'
import { readBoundedMetadata } from './files.ts'
import { isSha256 } from './manifest.ts'
import type { PackedSource } from './stage-file.ts'

/** The file that lists what the application brings for Orbiters. It lies in the same folder. */
export const runtimeIndexFileName = 'runtimes.json'
const maxIndexBytes = 1_048_576

/**
 * Accepts a path only if `requireEntryPath` returns it unchanged. That function throws for a bad
 * path, but a refinement has to answer with a boolean.
 */
const path = z.string().refine((value) => {
  try {
    return requireEntryPath(value, 0) === value
  } catch {
    return false
  }
})
const digest = z.string().refine(isSha256)
const runtimeRef = z.object({ manifest: path, manifestSha256: digest, runtimeDigest: digest })

const indexSchema = z.object({
  version: z.literal(1),
  platform: z.literal(process.platform),
  arch: z.literal(process.arch),
  /** The program that runs the runtime's scripts. */
  node: path,
  orbiter: path,
  mcpProxy: path,
  preloads: z.array(path),
  /** Agents that need files of their own. All others use the runtime of shells. */
  adapters: z.record(z.string(), z.object({ runtime: runtimeRef })),
  terminal: runtimeRef.optional(),
  nodeRuntime: runtimeRef,
  packed: z.record(z.string(), z.object({ encoding: z.enum(['br', 'node']), source: path })).optional(),
})

export type RuntimeRef = z.infer<typeof runtimeRef>
export type RuntimeIndexFile = z.input<typeof indexSchema>

export interface RuntimeIndex extends Omit<z.infer<typeof indexSchema>, 'adapters' | 'packed'> {
  adapters: ReadonlyMap<string, { runtime: RuntimeRef }>
  packed: ReadonlyMap<string, PackedSource>
}

export function parseRuntimeIndex(bytes: Uint8Array): RuntimeIndex {
  // Text that isn't JSON parses to undefined, which the schema refuses like any other wrong value.
  const { data } = indexSchema.safeParse(parseJson(Buffer.from(bytes).toString()))
  if (!data) throw new Error('Orbiter runtime does not match this host')
  const { adapters, packed = {}, ...index } = data
  // A map finds only what the index lists, whereas a plain object would also answer to inherited
  // names such as `constructor`.
  return { ...index, adapters: new Map(Object.entries(adapters)), packed: new Map(Object.entries(packed)) }
}

export async function readRuntimeIndex(sourceRoot: string): Promise<RuntimeIndex> {
  return parseRuntimeIndex(await readBoundedMetadata(join(sourceRoot, runtimeIndexFileName), maxIndexBytes))
}
