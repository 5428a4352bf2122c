/*
 * Turns git's porcelain worktree listing into records and compares such records with a separately
 * read list of branches. Both functions look branches up by name among the local, attached ones,
 * so a parsed worktree carries the very branch object from the list it was given. The comparison
 * tells a caller whether the two readings fit together, and which paths to read again if not.
 */
import { pathToFileURL } from 'node:url'
import { isZeroSha } from '#common/git/revisions.ts'
import { unquotePath } from '#backend/git/parsers/path-quoting.ts'
import { timedListParse } from '#backend/git/parsers/timed-parse.ts'
import { normalizePath } from '#backend/git/paths.ts'
import type { _GitBranch } from '#backend/git/records/branch.ts'
import { localBranchName } from '#backend/git/records/ref-names.ts'
import type { GitWorktree } from '#backend/git/records/worktree.ts'

const localByName = (branches: readonly _GitBranch[]) =>
  new Map(branches.filter(({ remote, detached }) => !remote && !detached).map((branch) => [branch.name, branch]))

/** Reads `git worktree list --porcelain`. Every block ends with an empty line; the first is the main worktree. */
export function parseWorktreeList(output: string, repoPath: string, branches: readonly _GitBranch[]): GitWorktree[] {
  const byName = localByName(branches)
  return timedListParse(`Git.parseWorktrees(${repoPath})`, 'worktrees', output, (text) =>
    text
      .split('\n\n')
      .slice(0, -1)
      .map((block, index) => {
        // Each line is split at its first space: `branch refs/heads/x` gives `branch` and
        // `refs/heads/x`. A lone word such as `bare` gets an empty value, so its presence has to
        // be tested with `has`.
        const values = new Map(block.split('\n').map((line) => [line.split(' ', 1)[0], line.replace(/^\S* ?/, '')]))
        // False without the word, the unquoted reason where there is one, and true where the word
        // stands alone.
        const reason = (word: string) => values.has(word) && (unquotePath(values.get(word)!.trim()) || true)
        const path = normalizePath(values.get('worktree') ?? '')
        const branchName = localBranchName(values.get('branch'))
        return {
          isDefault: index === 0,
          type: values.has('bare') ? 'bare' : values.has('detached') ? 'detached' : 'branch',
          repoPath,
          uri: pathToFileURL(path),
          path,
          locked: reason('locked'),
          prunable: reason('prunable'),
          sha: values.get('HEAD'),
          branch: branchName === undefined ? undefined : byName.get(branchName),
          branchName,
        }
      }),
  )
}

/** Nothing when the two lists agree; else the worktrees that are on another branch than the branch list says. */
export function findWorktreeBranchMismatch(
  worktrees: readonly GitWorktree[],
  branches: readonly _GitBranch[],
  branchesKnowWorktrees: boolean,
): { switched: string[] } | undefined {
  if (worktrees.length === 0) return undefined
  const byName = localByName(branches)
  const claims = new Map<string, string>()
  // A branch under rebase makes no claim, because its worktree has a detached HEAD meanwhile.
  for (const { name, worktree, rebasing } of byName.values()) if (worktree && !rebasing) claims.set(worktree.path, name)
  const branchAt = new Map(worktrees.map(({ path, branchName }) => [path, branchName]))
  const switched: string[] = []
  let disagree = false

  for (const { path, type, branchName, sha } of worktrees) {
    const claim = claims.get(path)
    // Claims still left after the loop are for paths that git does not list, which counts as a
    // disagreement.
    claims.delete(path)
    if (type === 'bare') continue
    // With `main` claimed for a path that git lists on `dev`, the path is switched. Without a
    // claim, that holds only if the branch list can name worktrees at all.
    if (claim === undefined ? branchesKnowWorktrees && branchName !== undefined : claim !== branchName)
      switched.push(path)
    disagree ||= claim !== undefined && claim !== branchName
    // A branch without a commit yet has a zero sha and no ref, so the branch list cannot confirm
    // it.
    if (branchName === undefined || !sha || isZeroSha(sha)) continue
    const branch = byName.get(branchName)
    // The test follows the branch's own path, not this one: a branch forced into two worktrees
    // names just one of them, and the other must not count as a disagreement.
    const isPlaced = branch?.worktree ? branchAt.get(branch.worktree.path) === branchName : !branchesKnowWorktrees
    disagree ||= branch?.sha !== sha || !isPlaced
  }
  return disagree || claims.size > 0 ? { switched } : undefined
}
