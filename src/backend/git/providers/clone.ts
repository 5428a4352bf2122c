import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readdir, rmdir, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { removeWhenFree } from '#backend/foundation/files/remove-when-free.ts'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import { resolvePath } from '../paths.ts'
import { findSignIn } from '../process/address-sign-in.ts'
import { fatalExitCode, GitError, RunError } from '../process/errors.ts'
import type { GitRunOptions } from '../process/run-options.ts'
import { refuseOptionLike } from '../process/safe-arguments.ts'
import type { SubProviderContext } from './context.ts'

const maxNumberedNames = 20

/** Answers the new folder; nothing when the address names none. */
export async function cloneRepository(
  { git, indexRefresher }: SubProviderContext,
  url: string,
  parentFolder: string,
  { folderName }: { folderName?: string } = {},
  runOptions?: GitRunOptions,
): Promise<string | undefined> {
  refuseOptionLike(url)
  const target = folderName ? resolvePath(parentFolder, folderName) : freeFolderFor(url, parentFolder)
  if (!target) return undefined
  await indexRefresher.refreshAfter(target, () =>
    fillWhole(target, async (folder) => {
      const { address = url } = findSignIn(url) ?? {}
      await git.run({ cwd: parentFolder, errors: 'throw', ...runOptions }, 'clone', '--quiet', '--', address, folder)
      if (address !== url) await storeAddress(folder, url)
    }),
  )
  return target
}

/** For an address that may not stand on a command line, in a clone that nobody else uses yet. */
async function storeAddress(folder: string, url: string): Promise<void> {
  const file = join(folder, '.git/config')
  const config = await readOutsideText(file)
  const value = `"${url.replaceAll(/["\\]/g, String.raw`\$&`)}"`
  await writeFile(
    file,
    config.replace(/^(\[remote ".*"\]\n\s*url = ).*/m, (_, start: string) => start + value),
  )
}

const unfinishedPrefix = (target: string) => `.${basename(target)}.clone-`
const cutOffClone = /^\..+\.clone-[\da-f-]{36}$/

/** Nothing is there but what a clone has left that was cut off, as by a power failure. */
export const isFreeForClone = (names: readonly string[]): boolean => names.every((name) => cutOffClone.test(name))

/**
 * Answers whether a clone to the folder was cut off. One to an empty folder that was there lies in that. What can't be removed
 * takes space, and nothing else.
 */
export async function removeCutOffClones(target: string): Promise<boolean> {
  const found: string[] = []
  for (const parent of [dirname(target), target])
    for (const name of await readdir(parent).catch((): string[] => []))
      if (name.startsWith(unfinishedPrefix(target))) found.push(join(parent, name))
  await Promise.allSettled(found.map((folder) => removeWhenFree(folder)))
  return found.length > 0
}

/**
 * Clones beside the new folder and moves the clone there once it is whole. One that was cut off would pass for the repository
 * from then on. An empty folder that is there stays: it may be a mounted disk, or somebody's terminal may be in it.
 */
async function fillWhole(target: string, clone: (folder: string) => Promise<unknown>): Promise<void> {
  const isThere = existsSync(target)
  const parent = isThere ? target : dirname(target)
  await removeCutOffClones(target)
  const folder = join(parent, unfinishedPrefix(target) + randomUUID())
  try {
    await clone(folder)
    if (isThere) await moveContents(folder, target)
    else await renameWhenFree(folder, target)
  } catch (err) {
    await removeWhenFree(folder).catch(() => {})
    throw withoutAdvice(err)
  }
}

/** From a folder in the other one. The git directory goes last: before, nobody takes the files for a repository. */
async function moveContents(from: string, to: string): Promise<void> {
  const others = (await readdir(to)).filter((name) => !cutOffClone.test(name))
  if (others.length > 0) throw new Error(`${to} is no longer empty. Choose a different folder.`)
  const names = (await readdir(from)).filter((name) => name !== '.git')
  for (const name of [...names, '.git']) await renameWhenFree(join(from, name), join(to, name))
  await rmdir(from)
}

/** Where only the checkout failed, git ends with how to go on in the folder, which is gone. */
function withoutAdvice(err: unknown): unknown {
  const run = err instanceof GitError ? err.original : undefined
  if (!(run instanceof RunError)) return err
  const reason = run.stderr.replace(/^warning: Clone succeeded[^]*/m, '')
  if (reason === run.stderr) return err
  const { cmd = '', code = fatalExitCode, stdout } = run
  return new GitError(new RunError({ message: reason, cmd, code }, stdout, reason))
}

function freeFolderFor(url: string, parentFolder: string): string | undefined {
  // Not every address is a URL: `git@host:owner/name.git`, or a local path.
  const path = url.includes('://') ? (URL.parse(url)?.pathname ?? '') : url
  const name = /[^\\/:]*$/.exec(path.replace(/[\\/]*(?:\.git)?[\\/]*$/, ''))?.[0]
  if (!name || name === '.' || name === '..') return undefined
  const first = resolvePath(parentFolder, name)
  let target = first
  for (let number = 1; number <= maxNumberedNames && existsSync(target); number++) target = `${first}-${number}`
  return target
}
