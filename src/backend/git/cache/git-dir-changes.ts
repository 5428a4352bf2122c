import { isValidRefName } from '../process/classify.ts'
import type { RepositoryChange } from './changes.ts'

type Changes = readonly RepositoryChange[]

/** What a change of a path means, by the name that the path is, or lies below. */
const changesByLeadingName: readonly [string, Changes][] = [
  ['config', ['config', 'remotes']],
  ['config.worktree', ['config', 'remotes']],
  ['qm/config', ['qmConfig']],
  ['info/exclude', ['ignores']],
  ['index', ['index']],
  ['HEAD', ['head', 'heads']],
  ['ORIG_HEAD', ['heads']],
  ['shallow', ['heads']],
  ['refs/replace', ['heads']],
  ['CHERRY_PICK_HEAD', ['cherryPick', 'pausedOp']],
  ['MERGE_HEAD', ['merge', 'pausedOp']],
  ['REBASE_HEAD', ['rebase', 'pausedOp']],
  ['rebase-merge', ['rebase', 'pausedOp']],
  ['rebase-apply', ['rebase', 'pausedOp']],
  ['REVERT_HEAD', ['revert', 'pausedOp']],
  ['sequencer', ['pausedOp']],
  ['refs/heads', ['heads']],
  ['refs/remotes', ['remotes']],
  ['refs/stash', ['stash']],
  // Dropping an older stash only rewrites the reflog, under this lock.
  ['refs/stash.lock', ['stash']],
  ['refs/tags', ['tags']],
  ['packed-refs', ['heads', 'remotes', 'tags']],
  ['reftable', ['heads', 'remotes', 'tags', 'stash']],
]

/** `worktrees/<id>`, and the file in it when there is one. */
export function parseAdminPath(path: string): { id: string; file: string | undefined } | undefined {
  const [, id, file] = /^worktrees\/([^/]+)(?:\/(.*))?$/s.exec(path) ?? []
  return id === undefined ? undefined : { id, file }
}

/** What a change of this path, relative to a git directory, means. Nothing for a path that is not reported. */
export function classifyGitDirChange(path: string): Changes | undefined {
  if (/\/git-rebase-todo(?:\.backup)?$/.test(path)) return undefined
  if (path === 'worktrees') return ['worktrees']
  // The status of a worktree names the commits of its submodules, and nothing in the working tree tells of a new one.
  if (path.startsWith('modules/')) return /\/(?:HEAD|index|refs\/heads\/.+)$/.test(path) ? ['index'] : undefined
  const admin = parseAdminPath(path)
  if (admin?.file === 'HEAD') return ['worktrees', 'worktreeHead']
  if (admin) return admin.file === undefined || /^(?:locked|gitdir)$/.test(admin.file) ? ['worktrees'] : undefined
  if (path.startsWith('refs/') && path !== 'refs/stash.lock' && !isValidRefName(path)) return undefined
  return changesByLeadingName.find(([name]) => path === name || path.startsWith(`${name}/`))?.[1]
}
