import { isUtf8 } from 'node:buffer'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { once } from '#common/collections/once.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { pathspecBatches } from '#backend/git/process/safe-arguments.ts'
import { plainPatchArguments, plainPatchOptions } from '#backend/git/providers/commits/patch-ids.ts'
import type { GitLibrary } from '../library/git-library.ts'
import { runGit, type RunGitOptions } from './run-git.ts'

/** Asks whether a base holds a change already, by applying it backwards to a scratch index of that base. */
export interface ReverseApplyTest extends AsyncDisposable {
  holdsChange(from: string, to: string): Promise<boolean>
}

const applyConfigs = ['-c', 'apply.ignoreWhitespace=no', '-c', 'apply.whitespace=nowarn']
const deletedMode = '000000'
const maxNamedPaths = 100

export function createReverseApplyTest(
  lib: GitLibrary,
  cwd: string,
  base: string,
  signal: AbortSignal,
): ReverseApplyTest {
  let folder: Promise<string> | undefined
  // As Latin-1, every byte of a name survives, whatever it is encoded in.
  const run = (args: string[], options?: RunGitOptions) =>
    runGit(lib, cwd, args, { encoding: 'latin1', errors: 'ignore', signal, ...options })

  const scratchEnvironment = once(async () => {
    folder = mkdtemp(join(tmpdir(), 'orvane-landed-index-'))
    const env = { GIT_INDEX_FILE: join(await folder, 'index') }
    try {
      await run(['read-tree', base], { env, errors: 'throw' })
      return env
    } catch (err) {
      Logger.log('debug', undefined, 'scratch index read-tree failed', { cwd, err })
      return undefined
    }
  })

  /** The base's files as far as they were asked for; null where it has none. */
  const baseFiles = new Map<string, { mode: string; oid: string } | null>()
  async function readBaseFiles(paths: readonly string[]): Promise<void> {
    const missing = paths.filter((path) => !baseFiles.has(path))
    if (missing.length === 0) return
    const names = missing.map((path) => Buffer.from(path, 'latin1'))
    const args = ['ls-tree', '-r', '-z', '--full-tree', base, '--']
    // Git looks for each path in each folder, and takes only names in UTF-8.
    const areNamed = names.length <= maxNamedPaths && names.every((name) => isUtf8(name))
    for (const path of missing) baseFiles.set(path, null)
    for (const batch of areNamed ? pathspecBatches(names.map(String), args) : [[]]) {
      const { stdout } = await run([...args, ...batch], { errors: 'throw' })
      for (const [, mode, oid, path] of stdout.matchAll(/(\d+) \w+ (\w+)\t([^\0]+)\0/gy))
        baseFiles.set(path!, { mode: mode!, oid: oid! })
    }
  }

  return {
    async holdsChange(from, to) {
      const listed = await run(['diff-tree', '-r', '-z', '--raw', '--no-renames', from, to])
      const changes = [...listed.stdout.matchAll(/:\d+ (\d+) (\w+) (\w+) \w+\0([^\0]+)\0/gy)]
      if (listed.exitCode !== 0 || changes.length === 0) return false
      await readBaseFiles(changes.map((change) => change[4]!))
      const mayHold = changes.every(([, mode, oldOid, newOid, path]) => {
        const held = baseFiles.get(path!)
        // `git apply` only warns about a mode that differs. Among lines that are all alike it also finds a place for the
        // change in a file that still is as it was before.
        return (held?.mode ?? deletedMode) === mode && (oldOid === newOid || held?.oid !== oldOid)
      })
      if (!mayHold) return false

      const patch = await runGit(lib, cwd, [...plainPatchArguments, '--binary', from, to], {
        ...plainPatchOptions,
        encoding: 'buffer',
        errors: 'ignore',
        signal,
      })
      const env = patch.exitCode === 0 && patch.stdout.length > 0 && (await scratchEnvironment())
      if (!env) return false
      const check = ['apply', '--cached', '--check', '--reverse', '--no-ignore-whitespace', '--whitespace=nowarn']
      return (await run(check, { env, stdin: patch.stdout, configs: applyConfigs })).exitCode === 0
    },

    async [Symbol.asyncDispose]() {
      await folder?.then((path) => rm(path, { recursive: true, force: true })).catch(() => {})
    },
  }
}
