/** What the files of a checkout tell. A repository is added and inspected before it is trusted, so no git runs here. */
import { readdir, realpath, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { isFullSha } from '#common/git/revisions.ts'
import {
  readSmallFile,
  readWorktreePointer,
  resolveGitDirUris,
  commonGitDirOf,
} from '#backend/git/process/git-dir-files.ts'
import { parseSymbolicRef } from '#backend/git/process/head-state.ts'
import { normalizeLocation } from '#backend/storage/tables/location-keys.ts'
import { canonicalKey } from '../worktrees/worktree-entry.ts'

export interface Checkout {
  /** The real path of the worktree's root. */
  root: string
  /** The root of the main worktree; the same as `root` where the repository has none. */
  repoRoot: string
  gitDir: string
  commonGitDir: string
}

/** A missing or odd file is an empty one. */
export const readGitFile = (...path: string[]): Promise<string> => readSmallFile(join(...path)).catch(() => '')

/** The nearest checkout at or above the path. */
export async function findCheckout(path: string): Promise<Checkout | undefined> {
  let folder = await realpath(path).catch(() => undefined)
  while (folder !== undefined) {
    const checkout = await readCheckout(folder)
    if (checkout) return checkout
    folder = folder === dirname(folder) ? undefined : dirname(folder)
  }
  return undefined
}

const isBare = async (gitDir: string) => /^\s*bare\s*=\s*true/im.test(await readGitFile(gitDir, 'config'))

/** Only for the root of a checkout, or of a bare repository. */
export async function readCheckout(root: string): Promise<Checkout | undefined> {
  const dirs =
    (await resolveGitDirUris(root).catch(() => undefined)) ?? ((await isBare(root)) ? { uri: root } : undefined)
  if (!dirs || !(await stat(join(dirs.uri, 'HEAD')).catch(() => undefined))?.isFile()) return undefined
  const checkout = { root, repoRoot: root, gitDir: dirs.uri, commonGitDir: commonGitDirOf(dirs) }
  if (!dirs.commonUri || basename(dirs.commonUri) !== '.git') return checkout

  // Anyone can write a `.git` file that names a repository; only the repository can name the folder back.
  const namedBack = await readWorktreePointer(dirs.uri).catch(() => undefined)
  const isNamedBack = namedBack && (await canonicalKey(dirname(namedBack))) === (await canonicalKey(root))
  if (!isNamedBack || (await isBare(dirs.commonUri))) return checkout
  return { ...checkout, repoRoot: normalizeLocation(await realpath(dirname(dirs.commonUri))) }
}

/** `branch` is null while the head is detached, and `head` empty where only git could tell it. */
export async function readHead({ gitDir }: Pick<Checkout, 'gitDir'>): Promise<{ branch: string | null; head: string }> {
  const head = (await readGitFile(gitDir, 'HEAD')).trim()
  // A repository with a reftable has only this name in the file.
  const branch = parseSymbolicRef(head)?.replace(/^refs\/heads\/(?:\.invalid$)?/, '') || null
  return { branch, head: isFullSha(head) ? head : '' }
}

/** Git was killed while it cloned, as by a crash. It names branches only once it has all that they hold. */
export async function isUnfinishedClone({ commonGitDir }: Checkout): Promise<boolean> {
  const list = (folder: string) => readdir(join(commonGitDir, folder)).catch(() => undefined)
  const [packs = [], branches] = await Promise.all([list('objects/pack'), list('refs/heads')])
  const isCutOff = packs.some((name) => name.startsWith('tmp_pack_')) && branches?.length === 0
  return isCutOff && (await readGitFile(commonGitDir, 'packed-refs')) === ''
}

/** Reads the address of each remote, in the order of the repository's own configuration file. */
export async function readRemoteUrls({ commonGitDir }: Checkout): Promise<Map<string, string>> {
  const urls = new Map<string, string>()
  for (const section of (await readGitFile(commonGitDir, 'config')).split(/^\s*(?=\[)/m)) {
    const [, name, quoted, plain] =
      /^\[remote\s+"([^"\n]+)"\].*?(?<!\w)url\s*=[ \t]*(?:"((?:[^"\\\n]|\\.)*)"|([^\r\n#;]+))/is.exec(section) ?? []
    const url = (quoted ?? plain?.trim())?.replace(/\\(.)/g, '$1')
    if (name && url && !urls.has(name)) urls.set(name, url)
  }
  return urls
}
