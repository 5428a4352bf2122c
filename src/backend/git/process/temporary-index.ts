import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { copyIndex } from './copy-index.ts'
import { resolveGitDirUris } from './git-dir-files.ts'
import type { GitCommandLine } from './command-line.ts'
import type { GitRunOptions } from './run-options.ts'

/** An index beside the worktree's own. Pass `env` to git, and dispose it in every case. */
export interface TemporaryIndex extends AsyncDisposable {
  path: string
  env: { GIT_INDEX_FILE: string }
  dispose(): Promise<void>
}

/** A copy of an index, or an empty one. */
export async function createTemporaryIndex(original?: string): Promise<TemporaryIndex> {
  const folder = await mkdtemp(join(tmpdir(), 'orvane-index-'))
  const path = join(folder, 'index')
  const dispose = () => rm(folder, { recursive: true, force: true }).catch(() => {})
  try {
    if (original !== undefined) await copyIndex(original, path)
  } catch (err) {
    await dispose()
    throw err
  }
  return { path, env: { GIT_INDEX_FILE: path }, dispose, [Symbol.asyncDispose]: dispose }
}

/**
 * `git diff` refreshes the index when it has read the files, whatever `GIT_OPTIONAL_LOCKS` says, and an agent's commit would
 * fail at its lock. So it gets a copy.
 */
export async function copyIndexForDiff(
  line: GitCommandLine,
  { cwd, env }: GitRunOptions,
): Promise<TemporaryIndex | undefined> {
  const isElsewhere = line.gitDir ?? line.pathOverride ?? env?.GIT_INDEX_FILE ?? env?.GIT_DIR
  if (!cwd || isElsewhere !== undefined || !comparesFiles(line)) return undefined
  try {
    const gitDir = await resolveGitDirUris(cwd)
    return gitDir && (await createTemporaryIndex(`${gitDir.uri}/index`))
  } catch {
    // Git itself says what is wrong with a folder, and needs no copy where the disk is full.
    return undefined
  }
}

/** Whether it reads the working files, and not only commits or the index. */
function comparesFiles({ verb, rest }: GitCommandLine): boolean {
  if (verb !== 'diff' || rest.some((word) => ['--cached', '--staged', '--no-index'].includes(word))) return false
  const end = rest.indexOf('--')
  const revisions = (end < 0 ? rest : rest.slice(0, end)).filter((word) => !word.startsWith('-'))
  return revisions.length < 2 && !revisions.some((word) => word.includes('..'))
}
