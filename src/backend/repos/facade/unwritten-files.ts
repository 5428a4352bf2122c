import { lstat, rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import { quotePath } from '#backend/git/parsers/path-quoting.ts'
import { goOnWithout } from '#backend/git/providers/failed-reads.ts'
import { pathspecBatches } from '#backend/git/process/safe-arguments.ts'
import type { GitExecPort } from './run-git.ts'
import { splitNul } from './untracked-in-the-way.ts'

/** What git says when it fails in the midst of writing files, as on a full disk. Before that it may fail to write objects. */
export const unwrittenFile =
  /unable to (?:write|create|unlink) (?:file|symlink|old|new index)\b(?!.*\.git\/).*|cannot create directory at .*|\S+: smudge filter .*|index\.lock' write error.*/

/** The files of which git has written only the beginning. */
export const findUnfinished = (output: string): Set<string> =>
  new Set(output.matchAll(/unable to write file (.+)$/gm).map(([, path]) => path!))

interface HalfWritten {
  /** What changed between the two was to be brought into the files. */
  from: string
  to: string
  /** The commit that the index was read from. */
  head: string
  /** What git said. */
  output: string
}

type Exec = (args: readonly string[], options?: Parameters<GitExecPort['exec']>[1]) => Promise<string>

/**
 * Git leaves behind what it has written until it failed. The index is as it was. Edits stay: git had let them be where it
 * brings nothing new, and an agent may have made others meanwhile.
 */
export async function takeBackFiles(
  port: Pick<GitExecPort, 'exec'>,
  { from, to, head, output }: HalfWritten,
): Promise<void> {
  const root = (await port.exec(['rev-parse', '--show-toplevel'])).trim()
  const exec: Exec = (args, options) => port.exec(['-C', root, ...args], options)
  const list = async (verb: string, ...args: string[]) =>
    new Set(splitNul(await exec([verb, '--no-renames', '--name-only', '-z', ...args])))
  const brought = (await list('diff-tree', '-r', from, to)).intersection(await list('diff-tree', '-r', head, to))
  const added = brought.intersection(await list('diff-tree', '-r', '--diff-filter=A', head, to))
  const changed = brought.intersection(await list('diff-files'))

  // Git writes the index once all files are there, but also before it begins. Then whatever was not to come is an edit.
  const incoming = output.includes("index.lock' write error") ? await listHashes(exec, head, to) : undefined
  const kept = await findUnknownFiles(exec, root, [...added, ...changed], output, incoming)
  for (const paths of pathspecBatches([...added.difference(kept)]))
    await exec(['clean', '--force', '--quiet', '-x', '--', ...paths])
  // A folder that came in the place of a file gives way once it is empty.
  for (const path of changed.intersection(kept))
    await rmdir(join(root, path)).then(
      () => kept.delete(path),
      () => {},
    )
  // The file that git has named comes last: where a filter fails again, git ends there.
  const named = new Set(output.split(/:?\s/))
  const back = changed.difference(kept)
  const stdin = [...back.difference(named), ...back.intersection(named)].join('\0')
  await exec(['checkout-index', '--force', '--quiet', '-z', '--stdin'], { stdin })
}

/** The hashes of the files that `to` brings. */
async function listHashes(exec: Exec, from: string, to: string): Promise<Set<string | undefined>> {
  const changes = await exec(['diff-tree', '-r', from, to])
  return new Set(changes.matchAll(/(\w+) [AMT]\t/g).map(([, hash]) => hash))
}

/**
 * Writes the files of a stash that git has reset since. Answers those whose changes stay in it: somebody has edited them
 * meanwhile, or they can't be written.
 */
export async function giveBackStashed(
  port: Pick<GitExecPort, 'exec'>,
  root: string,
  stash: string,
  output: string,
): Promise<string[]> {
  const exec: Exec = (args, options) => port.exec(args, options)
  const list = async (...args: string[]) => splitNul(await exec([...args, '--no-renames', '--name-only', '-z']))
  const stashed = await list('diff-tree', '-r', `${stash}^`, stash)
  try {
    const differing = new Set(await list('diff', '--ignore-submodules', stash))
    const files = stashed.filter((path) => differing.has(path))
    const edited = await findUnknownFiles(exec, root, files, output)
    for (const paths of pathspecBatches(files.filter((path) => !edited.has(path))))
      await exec(['restore', `--source=${stash}`, '--worktree', '--', ...paths])
    return [...edited]
  } catch (err) {
    goOnWithout('the files of a stash')(err)
    return stashed
  }
}

/** Folders, and files whose content git doesn't have, but for those in whose midst it failed. */
async function findUnknownFiles(
  exec: Exec,
  root: string,
  paths: readonly string[],
  output: string,
  /** Where only these hashes count as known. */
  incoming?: ReadonlySet<string | undefined>,
): Promise<Set<string>> {
  const unfinished = findUnfinished(output)
  const folders = new Set<string>()
  const files: string[] = []
  for (const path of paths) {
    const stats = await lstat(join(root, path)).catch(() => undefined)
    if (stats?.isDirectory()) folders.add(path)
    else if (stats?.isFile() && stats.size > 0 && !unfinished.has(path)) files.push(path)
  }
  async function findMissing(among: readonly string[], ...how: string[]) {
    if (among.length === 0) return []
    const ids = await exec(['hash-object', ...how, '--stdin-paths'], {
      stdin: among.map((path) => `${quotePath(path)}\n`).join(''),
    })
    if (incoming) {
      const hashes = ids.split('\n')
      return among.filter((_, index) => !incoming.has(hashes[index]))
    }
    const options = { stdin: ids, env: { GIT_NO_LAZY_FETCH: '1' } }
    const facts = (await exec(['cat-file', '--batch-check'], options)).split('\n')
    return among.filter((_, index) => facts[index]?.endsWith(' missing'))
  }
  // Git would store a file anew that it has just written with line ends which the attributes don't allow.
  return folders.union(new Set(await findMissing(await findMissing(files), '--no-filters')))
}
