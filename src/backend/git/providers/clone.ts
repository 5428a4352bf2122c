import { existsSync } from 'node:fs'
import { resolvePath } from '../paths.ts'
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
    git.run({ cwd: parentFolder, errors: 'throw', ...runOptions }, 'clone', '--', url, target),
  )
  return target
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
