import { glob, lstat, mkdir, readdir, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { z } from 'zod'
import { moveFolder } from '#backend/foundation/files/move-whole.ts'
import { pathBelow } from '#backend/git/paths.ts'
import { parseGitPointer, readSmallFile, resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import { runGit } from '#backend/repos/facade/run-git.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import { readableName } from '#backend/repos/checkout/place.ts'
import { readCheckoutFiles } from '../checkout-files.ts'
import { sortIgnoredFiles } from '../ignored-files.ts'
import { exists } from '../worktree-folder.ts'
import { childOf } from './sorting.ts'

/** What git has said of a worktree's submodules just before it went, since later nobody lets git look at them. */
export const seenSubmodulesSchema = z.object({
  lookedAt: z.number(),
  /** The submodules of which everything is elsewhere, too. */
  elsewhere: z.array(
    z.object({
      /** In the worktree, with one character for each byte. None for one of another branch. */
      path: z.string().nullable(),
      /** In git's entry of the worktree. */
      clone: z.string(),
    }),
  ),
})
export type SeenSubmodules = z.infer<typeof seenSubmodulesSchema>

/** The system's clock for file times is behind its other one by up to this. */
const clockTickMs = 20

/** The clones that lie in git's entry of a worktree, by their paths there. They stay when another branch has none. */
export async function listClones(entry: string): Promise<string[]> {
  const found: string[] = []
  for await (const objects of glob('modules/**/objects', { cwd: entry }))
    found.push(dirname(objects).replaceAll('\\', '/'))
  return found
}

/** Those within others belong to them. */
async function listOuterClones(entry: string): Promise<string[]> {
  const found = await listClones(entry)
  return found.filter((clone) => !found.some((outer) => clone.startsWith(`${outer}/`)))
}

/** A commit of a clone that is on no remote. Empty when there is none. */
export const findUnpushed = async (lib: GitLibrary, repoPath: string, clone: string): Promise<string> => {
  const unpushed = ['rev-list', '-n1', '--all', '--not', '--remotes', '--tags']
  return (await runGit(lib, repoPath, [`--git-dir=${clone}`, '--work-tree=.', ...unpushed])).stdout
}

/**
 * Lists the paths of submodules, and of repositories that were committed without being one, with one character for each
 * byte.
 */
export async function listSubmodulePaths(lib: GitLibrary, root: string): Promise<string[]> {
  const args = ['--git-dir=.git', '--work-tree=.', 'ls-files', '-sz']
  const { stdout } = await runGit(lib, root, args, { encoding: 'latin1' })
  return Array.from(stdout.matchAll(/(?<=^|\0)160000 \w+ \d\t([^\0]+)/g), ([, path]) => path!)
}

/** Whether the checkout of a submodule has nothing but what was committed, or what anybody gets again by a command. */
async function isClean(lib: GitLibrary, folder: string): Promise<boolean> {
  const found = await readCheckoutFiles(lib, folder)
  const { repositories, unreadable, onlyHere } = await sortIgnoredFiles(lib, folder, found)
  return found.changed.size + repositories.size + unreadable.length + onlyHere.length === 0
}

export async function lookAtSubmodules(
  lib: GitLibrary,
  repoPath: string,
  root: string,
  entry: string,
): Promise<SeenSubmodules> {
  const lookedAt = Date.now()
  const paths = new Map<string, string>()
  for (const path of await listSubmodulePaths(lib, root)) {
    const gitDir = await resolveGitDirUris(join(root, readableName(path)))
    const clone = gitDir && pathBelow(entry, gitDir.uri)
    if (clone) paths.set(clone, path)
  }
  const elsewhere: SeenSubmodules['elsewhere'] = []
  for (const clone of await listOuterClones(entry)) {
    // One with submodules of its own stays whole.
    if (await exists(join(entry, clone, 'modules'))) continue
    if (await findUnpushed(lib, repoPath, join(entry, clone))) continue
    const path = paths.get(clone) ?? null
    if (path === null || (await isClean(lib, join(root, readableName(path))))) elsewhere.push({ path, clone })
  }
  return { lookedAt, elsewhere }
}

/** Whether nothing was written into a folder since then. */
export async function isUntouched(folder: Buffer, since: number, pace: () => Promise<void>): Promise<boolean> {
  await pace()
  const stats = await lstat(folder)
  // A folder that is moved is written to itself, but nothing in it.
  if (!stats.isDirectory()) return stats.ctimeMs < since - clockTickMs
  if (stats.mtimeMs >= since - clockTickMs) return false
  for (const name of await readdir(folder, { encoding: 'buffer' }))
    if (!(await isUntouched(childOf(folder, name), since, pace))) return false
  return true
}

/** Gives a worktree the clones of the one before it, also those that only hold commits. Answers what is in the way. */
export async function bringClonesBack(from: string, root: string): Promise<string[]> {
  const clones = await listOuterClones(from)
  const entry = clones.length > 0 && (await resolveGitDirUris(root))?.uri
  if (!entry) return clones
  const inTheWay: string[] = []
  for (const clone of clones) {
    const to = join(entry, clone)
    if (await exists(to)) inTheWay.push(clone)
    else {
      await mkdir(dirname(to), { recursive: true })
      await moveFolder(join(from, clone), to)
    }
  }
  return inTheWay
}

/** Where the worktree is at another place than before, its submodules and their clones no longer find each other. */
export async function joinClones(lib: GitLibrary, root: string): Promise<void> {
  const entry = (await resolveGitDirUris(root))?.uri
  for (const path of entry ? await listSubmodulePaths(lib, root) : []) {
    const folder = join(root, readableName(path))
    const pointer = await readSmallFile(join(folder, '.git')).then(parseGitPointer, () => undefined)
    const clone = pointer && /\/worktrees\/[^/]+\/(modules\/.+)$/.exec(pointer)?.[1]
    const own = clone && join(entry!, clone)
    if (!own || resolve(folder, pointer) === own || !(await exists(own))) continue
    await writeFile(join(folder, '.git'), `gitdir: ${own}\n`)
    await runGit(lib, root, ['config', '--file', join(own, 'config'), 'core.worktree', folder])
  }
}
