import { createHash } from 'node:crypto'
import { lstat, readdir, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { CodedError } from '#common/server/coded-error.ts'
import { isMissing, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { normalizePath, pathBelow } from '#backend/git/paths.ts'
import { resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import { runGit } from '../facade/run-git.ts'
import { splitNul } from '../facade/untracked-in-the-way.ts'
import { findRepositoriesWithin } from '../files/repositories-within.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { exists } from './worktree-folder.ts'

/** Larger files come from a build or a download. */
const maxWrittenBytes = 1024 * 1024
/** Programs keep their own settings and caches there. */
const dotFolder = /(?:^|\/)\.[^/]+\//
/** Text that programs write, and write again when it is gone. */
const rewritten = /\.(?:log|tsbuildinfo|map|pid|d|aux|toc|out)\b|[-.]lock\b|cache|coverage/i
/**
 * Code generators begin what they write beside the sources with such a comment. Notes and settings may have one, too, that
 * is about other files, or stands above what people have added.
 */
const generatedMark = /^\s*(?:\/\/|\/?\*|#).*(?:@generated\b|generated.*do not edit|do not edit.*generated)/im
const generatedMarkWithin = 1000
const sourceFile = /\.(?:[cm]?[jt]sx?|pyi?|go|rs|java|kt|swift|dart|cs|cc|cpp|h|php|rb)$/i

/** Databases and dumps of them, tables, trained models and office documents. */
const dataFile =
  /(?<!thumbs)\.(?:db3?|sqlite3?|mdb|accdb|duckdb|realm|sql|dump|bak|csv|tsv|parquet|pth?|ckpt|safetensors|onnx|docx?|xlsx?|pptx?|od[pst])(?:\.(?:gz|bz2|xz|zst|zip))?$/i
/** Such as `uploads`, `user-data` or `pgdata`, and what experiments leave, such as `results` or `mlruns`. */
const dataFolder =
  /(?:\b|_|pg|db|ml)(?:data|uploads?|media|attachments|backups?|dumps?|results|outputs|checkpoints|runs)$/i
/** Builds, tests and package managers fill them, also with databases and pictures, and fill them anew. */
const toolFolder =
  /(?:^|\/)\.?(?:[^/]*cache[^/]*|_?build|dist|out|output|target|bin|obj|vendor|deps|v?env|pods|node_modules|bower_components|coverage|te?mp|(?:[^/]*[-_])?(?:(?:py|vi|unit)?tests?|playwright|allure|cypress)[-_/](?:results|report)|storybook-static)\//i
/** Plans and notes that agents and people keep beside the code. Packages bring the others. */
const noteFile = /^(?!readme|change|licen[cs]e|contributing|security|code_of_conduct).+\.md$/i
/** Deeper ones in an ignored folder are a program's own. */
const maxDataDepth = 2
/** What would take long to compare with the main worktree's counts as another one. */
const maxCompared = { bytes: 64 * 1024 * 1024, files: 1000 }

/** Git passes over a new folder that it can't open, and only mentions it. */
const unopened = /^warning: could not open directory '(.+)':/gm

const isAmong = (entries: readonly string[], path: string) =>
  entries.some((entry) => entry === path || (entry.endsWith('/') && path.startsWith(entry)))

/**
 * Git deletes what it ignores unasked. That may be a repository that somebody has cloned into an ignored folder, a file
 * that somebody wrote, such as local settings, or attached to a task, or the data of a program that is being developed.
 * A folder that can't be read may hold any of them, whether it is ignored or only new.
 */
export async function listIgnoredAtRisk(
  { lib, db }: Pick<GitServiceParts, 'lib' | 'db'>,
  repo: RepositoryHandle,
  path: string,
): Promise<{ repositories: string[]; files: string[] }> {
  const list = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z']
  const { stdout, stderr } = await runGit(lib, path, list)
  const ignored = splitNul(stdout)
  const folders = ignored.filter((entry) => entry.endsWith('/') && basename(entry) !== 'node_modules')
  const files = [...stderr.matchAll(unopened)].map(([, folder]) => folder!)
  const found = await Promise.all(
    folders.map((folder) =>
      findRepositoriesWithin(join(path, folder)).catch(() => {
        files.push(folder)
        return []
      }),
    ),
  )
  const repositories: string[] = []
  for (const repository of found.flat()) if (await holdsOwnWork(lib, repository)) repositories.push(repository)

  const main = lib.provider.cache.getCommonPath(repo.path)
  for (const file of ignored) if (await isWrittenOnlyHere(lib, path, main, file)) files.push(file)
  const data = await Promise.all(ignored.map((entry) => findData(path, entry)))
  const attached = db
    .listFsResources()
    .flatMap((resource) => pathBelow(normalizePath(path), normalizePath(resource.path)) ?? [])
    .filter((file) => isAmong(ignored, file))
  for (const entry of [...data.flat(), ...attached])
    if (!isAmong(files, entry) && !(await isCopied(join(path, entry), join(main, entry)))) files.push(entry)
  return { repositories, files }
}

async function isWrittenOnlyHere(lib: GitLibrary, path: string, main: string, file: string): Promise<boolean> {
  const name = basename(file)
  if (file.endsWith('/') || (!noteFile.test(name) && (dotFolder.test(file) || rewritten.test(name)))) return false
  const read = (folder: string) =>
    readOutsideFile(join(folder, file), { maxBytes: maxWrittenBytes }).catch((err: unknown) =>
      err instanceof CodedError || isMissing(err) ? undefined : ('unreadable' as const),
    )
  const content = await read(path)
  if (content === 'unreadable') return true
  if (!content?.length || content.includes(0)) return false
  if (sourceFile.test(file) && generatedMark.test(content.toString('latin1', 0, generatedMarkWithin))) return false
  const isCompiled = /\.jsx?$/.test(file) && (await exists(join(path, file.replace(/\.js(x?)$/, '.ts$1'))))
  const inMain = isCompiled ? undefined : await read(main)
  if (isCompiled || (inMain instanceof Buffer && inMain.equals(content))) return false
  // Also a copy of a committed file, as of an example of the settings.
  const blob = createHash('sha1').update(`blob ${content.length}\0`).update(content).digest('hex')
  return (
    (await runGit(lib, path, ['cat-file', '-e', blob], { errors: 'ignore', env: { GIT_NO_LAZY_FETCH: '1' } }))
      .exitCode !== 0
  )
}

/** Databases, folders that hold data as a whole, and the notes in other folders. The names of folders end with a slash. */
async function findData(path: string, entry: string, depth = maxDataDepth): Promise<string[]> {
  const name = basename(entry)
  if (toolFolder.test(entry)) return []
  if (depth < maxDataDepth && noteFile.test(name)) return [entry]
  if (rewritten.test(name)) return []
  const mayBeData = !dotFolder.test(entry)
  if (!entry.endsWith('/')) return mayBeData && dataFile.test(name) ? [entry] : []
  const isData = mayBeData && dataFolder.test(name)
  if (depth === 0 && !isData) return []
  const within = await readdir(join(path, entry), { withFileTypes: true }).catch(() => [])
  if (within.some((each) => each.name === '.git')) return []
  if (isData) return [entry]
  const found = within.map((each) => findData(path, `${entry}${each.name}${each.isDirectory() ? '/' : ''}`, depth - 1))
  return (await Promise.all(found)).flat()
}

/** All that is there is at the other place too. */
async function isCopied(own: string, other: string, left = { ...maxCompared }): Promise<boolean> {
  const found = await unlessMissing(lstat(own)).catch(() => 'unreadable' as const)
  if (found === 'unreadable') return false
  if (found?.isDirectory()) {
    const names = await readdir(own).catch(() => undefined)
    for (const name of names ?? []) if (!(await isCopied(join(own, name), join(other, name), left))) return false
    return names !== undefined
  }
  if (!found?.isFile() || found.size === 0) return true
  const isSameSize = (await stat(other).catch(() => undefined))?.size === found.size
  left.files -= 1
  left.bytes -= found.size
  if (!isSameSize || left.files < 0 || left.bytes < 0) return false
  const [mine, theirs] = await Promise.all(
    [own, other].map((file) => readOutsideFile(file, { maxBytes: maxCompared.bytes }).catch(() => undefined)),
  )
  return mine !== undefined && theirs?.equals(mine) === true
}

/** Of a repository that goes with the worktree around it. */
export async function holdsOwnWork(lib: GitLibrary, repository: string): Promise<boolean> {
  // Named, because git would take the repository above for one that it can't read.
  const read = async (...args: string[]) =>
    (await runGit(lib, repository, ['--git-dir=.git', '--work-tree=.', ...args])).stdout !== ''
  // A worktree leaves its commits where they are, unless they are on no branch.
  const isWorktree = (await resolveGitDirUris(repository))?.commonUri !== undefined
  const elsewhere = isWorktree ? ['HEAD', '--not', '--branches'] : ['--all', '--not']
  return (
    (await read('status', '--porcelain', '--untracked-files=normal')) ||
    (await read('rev-list', '-n1', ...elsewhere, '--remotes', '--tags'))
  )
}
