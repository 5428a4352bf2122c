import { isSha } from '#common/git/revisions.ts'
import { withinBudget } from '../facade/read-budget.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import { runGit } from '../facade/run-git.ts'
import { resolveBranchBase } from '../summaries/branch-base.ts'
import type { GitServiceParts } from './parts.ts'

const maxWalkedCommits = 1000

export type FirstParentWalk = { onLine: true } | { onLine: false; lastWalked: string }

const isAbbreviatedBy = (sha: string, start: string) => sha.toLowerCase().startsWith(start.toLowerCase())

/** Whether a commit's work is still on a branch. Undefined always means that git could not tell. */
export function createReachabilityReads({ lib }: Pick<GitServiceParts, 'lib'>) {
  const revList = repositoryOperation(lib, (repo, ...args: string[]) =>
    withinBudget(async (signal) => {
      const { stdout } = await runGit(lib, repo.path, ['rev-list', ...args, '--'], { signal })
      return stdout.split('\n').filter(Boolean)
    }),
  )
  const listCommits = (path: string, ...args: string[]) => revList(path, ...args).catch(() => undefined)
  const isAncestor = repositoryOperation(lib, (repo, ancestor: string, descendant: string) =>
    repo.commits.isAncestorOf(ancestor, descendant),
  )

  return {
    isAncestor,

    /** Null before the first commit. */
    readHeadCommit: repositoryOperation(lib, async (repo): Promise<{ sha: string; committedAt: string } | null> => {
      const sha = await repo.refs.validateReference('HEAD', { force: true })
      const dates = sha && (await repo.commits.getCommitDates(sha))
      return dates ? { sha, committedAt: dates.committerDate.toISOString() } : null
    }),

    async firstParentWalkTo(path: string, target: string, head: string): Promise<FirstParentWalk | undefined> {
      if (!isSha(target) || !isSha(head)) return undefined
      if (isAbbreviatedBy(head, target)) return { onLine: true }
      const walked = await listCommits(path, '--first-parent', `-n${maxWalkedCommits}`, head, '--not', `${target}^@`)
      if (walked?.some((sha) => isAbbreviatedBy(sha, target))) return { onLine: true }
      const lastWalked = walked && walked.length < maxWalkedCommits ? walked.at(-1) : undefined
      return lastWalked === undefined ? undefined : { onLine: false, lastWalked }
    },

    /** Whether the commit lies below the end of such a walk. False also where git could not tell. */
    walkMetCommitBelow: async (path: string, sha: string, lastWalked: string): Promise<boolean> =>
      isSha(sha) &&
      isSha(lastWalked) &&
      !isAbbreviatedBy(lastWalked, sha) &&
      isAncestor(path, sha, lastWalked).catch(() => false),

    /** Whether the commit reaches any that no branch but the named ones holds, here or on a remote. */
    async hasCommitsOfItsOwn(path: string, sha: string, branches: readonly string[]): Promise<boolean | undefined> {
      if (!isSha(sha)) return undefined
      const names = branches.filter((name) => name !== '' && !name.startsWith('-'))
      const except = (prefix: string) => names.map((name) => `--exclude=${prefix}${name}`)
      // A remote's HEAD is no branch, and may stand for one of the named ones.
      const others = [...except(''), '--branches', ...except('*/'), '--exclude=*/HEAD', '--remotes']
      const own = await listCommits(path, '-n1', sha, '--not', ...others)
      return own && own.length > 0
    },

    /** Whether the branch had work of its own, and its target has all of that, also as a squashed copy. */
    hasLandedOnTarget: repositoryOperation(lib, async (repo, branch: string): Promise<boolean> => {
      const { base } = await resolveBranchBase(repo, branch)
      return base !== undefined && (await repo.landed.findUnlandedOf(branch, base.ref)).is === 'landed'
    }),
  }
}
