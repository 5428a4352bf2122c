/*
 * Builds a throwaway runtime on disk, then reads its index and terminal manifest back through the
 * parsers, so tests get parsed values that match the files.
 */
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder, type TemporaryFolder } from '#test/kit/folders.ts'
import { writeLauncherSource } from '../launcher-source.ts'
import { parseManifest, type RuntimeManifest } from '../manifest.ts'
import { parseRuntimeIndex, runtimeIndexFileName, type RuntimeIndex } from '../runtime-index.ts'

/** For tests: a runtime as an application brings it, whose Orbiter starts from source, and a root to publish it in. */
export interface TestRuntime extends Disposable {
  folder: TemporaryFolder
  sourceRoot: string
  runtimeRoot: string
  index: RuntimeIndex
  manifest: RuntimeManifest
}

export function createTestRuntime(): TestRuntime {
  const folder = temporaryFolder()
  const sourceRoot = join(folder.path, 'source')
  const runtimeRoot = join(folder.path, 'runtimes')
  mkdirSync(runtimeRoot, { mode: 0o700 })
  // Must run before the reads below, which expect the index in `sourceRoot`.
  writeLauncherSource(sourceRoot)
  const index = parseRuntimeIndex(readFileSync(join(sourceRoot, runtimeIndexFileName)))
  // The index gives the manifest's path relative to `sourceRoot`. Only the terminal's manifest is
  // loaded, not that of `nodeRuntime`.
  const manifest = parseManifest(JSON.parse(readFileSync(join(sourceRoot, index.terminal!.manifest), 'utf8')))
  // Both roots lie inside `folder`, so one removal covers them.
  return { folder, sourceRoot, runtimeRoot, index, manifest, [Symbol.dispose]: () => folder.remove() }
}
