import { stat } from 'node:fs/promises'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { pathBelow, resolvePath } from '../paths.ts'

/** Where a worktree's git data lies. All are normalized paths. */
export interface GitDir {
  /** The worktree's own git directory. */
  uri: string
  /** The common git directory, only where it is another one: in a linked worktree. */
  commonUri?: string
  /** The superproject of a submodule. */
  parentUri?: string
}

export const commonGitDirOf = ({ uri, commonUri }: GitDir): string => commonUri ?? uri

/** The name of a linked worktree's folder under the common git directory's `worktrees`. */
export function adminIdOf({ uri, commonUri }: GitDir): string | undefined {
  const id = commonUri && pathBelow(`${commonUri}/worktrees`, uri)
  return id && !id.includes('/') ? id : undefined
}

/** The target of a `.git` file. */
export const parseGitPointer = (text: string): string | undefined => /^gitdir: ([^\r\n]+)[\r\n]*$/.exec(text)?.[1]

/** The content of a `commondir` or `gitdir` file. */
export const parsePathFile = (text: string): string | undefined => /^([^\r\n]+)[\r\n]*$/.exec(text)?.[1]

const maxSmallFileBytes = 1024 * 1024

/** For files that a repository brings along, trusted or not: a pipe in their place would never end. */
export const readSmallFile = (path: string): Promise<string> => readOutsideText(path, maxSmallFileBytes)

/** From the `.git` entry alone, with no git run. Nothing for a folder that is not the root of a worktree. */
export async function resolveGitDirUris(worktreePath: string): Promise<GitDir | undefined> {
  const dotGit = resolvePath(worktreePath, '.git')
  const entry = await unlessMissing(stat(dotGit))
  if (entry?.isDirectory()) return { uri: dotGit }
  const pointer = entry?.isFile() && parseGitPointer(await readSmallFile(dotGit))
  if (!pointer) return undefined
  const uri = resolvePath(worktreePath, pointer)
  const common = await readSmallFile(`${uri}/commondir`).then(parsePathFile, () => undefined)
  return common ? { uri, commonUri: resolvePath(uri, common) } : { uri }
}

/** The `.git` file of the worktree that an admin folder belongs to. Nothing while git has not written it yet. */
export async function readWorktreePointer(adminFolder: string): Promise<string | undefined> {
  const pointer = parsePathFile(await readSmallFile(`${adminFolder}/gitdir`))
  return pointer && resolvePath(adminFolder, pointer)
}
