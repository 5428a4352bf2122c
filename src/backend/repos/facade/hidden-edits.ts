import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { runGit } from './run-git.ts'

/**
 * Edits to files marked `assume-unchanged` or `skip-worktree` show in no status. An index without the marks shows them. A
 * sparse checkout marks the files that it leaves out, so one that is missing is no edit.
 */
export async function listHiddenEdits(lib: GitLibrary, { path, staging }: RepositoryHandle): Promise<string[]> {
  const { stdout } = await runGit(lib, path, ['ls-files', '-v', '--stage', '-z'])
  const marked = stdout.match(/(?<=(?:^|\0)[a-zS] )[^\0]+\0/g)
  if (!marked) return []
  await using index = await staging.createTemporaryIndex('empty')
  const { env } = index
  await runGit(lib, path, ['update-index', '-z', '--index-info'], { env, stdin: marked.join('') })
  const edits = await runGit(lib, path, ['diff', '--name-only', '--diff-filter=d', '--no-renames', '-z'], { env })
  return edits.stdout.split('\0').filter(Boolean)
}
