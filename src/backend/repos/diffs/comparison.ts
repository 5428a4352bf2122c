/*
 * Turns each kind of diff source into one pair of revisions. Names from the source are resolved to
 * ids first, and one that can't be found throws. Where there is no earlier commit to compare with,
 * the empty tree takes its place, so that every file counts as added.
 */
import type { DiffSource } from '#common/git/diffs.ts'
import { uncommittedRevision } from '#common/git/revisions.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { readMergeBase } from '../summaries/merge-base.ts'

/** Two revisions that exist. `rev` is `uncommittedRevision` for the working tree, and `from` may be the empty tree. */
export interface Comparison {
  from: string
  rev: string
}

export async function resolveComparison(repo: RepositoryHandle, source: DiffSource): Promise<Comparison> {
  async function commitOf(name: string): Promise<string> {
    refuseOptionLike(name)
    const sha = await repo.refs.validateReference(name)
    if (!sha) throw commandFailed(`Ref not found: ${name}`)
    return sha
  }
  /** The first commit has none, and is compared with nothing. */
  async function findParent(rev: string): Promise<string> {
    // Of a merge, `^` is the first parent only.
    if (await repo.refs.validateReference(`${rev}^`)) return `${rev}^`
    if (!(await repo.commits.getCommit(rev))) throw commandFailed(`The commit before ${rev} is missing here`)
    return repo.revision.getEmptyTreeSha()
  }
  // On a branch without commits `HEAD` names nothing that could be compared.
  const headOrEmptyTree = async () =>
    (await repo.branches.getCurrentBranchReference())?.sha ? 'HEAD' : repo.revision.getEmptyTreeSha()

  switch (source.kind) {
    case 'working':
      return { from: await headOrEmptyTree(), rev: uncommittedRevision }
    case 'base': {
      const base = source.baseSha ? await commitOf(source.baseSha) : (await readMergeBase(repo)).sha
      // Without a base this becomes the same comparison as `working`.
      return { from: base ?? (await headOrEmptyTree()), rev: uncommittedRevision }
    }
    case 'commit': {
      const rev = await commitOf(source.hash)
      return { from: await findParent(rev), rev }
    }
    case 'range': {
      // The two ends are compared directly, not from their merge base, so what only `from` has
      // shows up as removed.
      const [from, rev] = await Promise.all([commitOf(source.from), commitOf(source.to)])
      return { from, rev }
    }
  }
}
