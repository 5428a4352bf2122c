import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { shortRefName } from '#backend/git/records/ref-names.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { findEquivalentCommits } from './patch-equivalence.ts'
import { createReverseApplyTest, type ReverseApplyTest } from './reverse-apply.ts'
import { runGit } from './run-git.ts'

export interface LandedAnswer {
  /** The branch's own commits that its target lacks, also as squashed or rebased copies. */
  count: number
  /** The target, when the count is 0. */
  landedOn?: string
  base?: { ref: string; branch: string }
}

interface OwnCommit {
  sha: string
  parents: string[]
}

const timeLimitMs = 20_000
const maxRefinedCommits = 50

/** For the branch that is checked out in a worktree. Never fails: what cannot be found out counts as not landed. */
export async function countUnlandedOnTarget(
  lib: GitLibrary,
  repo: RepositoryHandle,
  branch: string | undefined,
  ownCount: number,
): Promise<LandedAnswer> {
  if (ownCount <= 0) return { count: ownCount }
  const measured = await repo.branches
    .getAheadOfBase(branch, {}, AbortSignal.timeout(timeLimitMs))
    .catch(() => undefined)
  if (!measured?.base) return { count: ownCount }
  const base = { ref: measured.base.ref, branch: shortRefName(measured.base.ref) }
  const revisions = { base: base.ref, head: 'HEAD', forkPoint: measured.base.forkPoint }
  const count = (await countUnlandedCommits(lib, repo.path, revisions)) ?? ownCount
  return { count, base, ...(count === 0 && { landedOn: base.branch }) }
}

/** Null when git failed or took too long. */
export async function isLandedOnTarget(lib: GitLibrary, repoPath: string, target: string, head: string) {
  const count = await countUnlandedCommits(lib, repoPath, { base: target, head }, 1)
  return count === undefined ? null : count === 0
}

/**
 * For any two revisions; the fork point is their merge base unless it is given. One by one, commits are tried until
 * `enough` of them have not landed. Undefined after a failure.
 */
async function countUnlandedCommits(
  lib: GitLibrary,
  cwd: string,
  revisions: { base: string; head: string; forkPoint?: string },
  enough = Infinity,
): Promise<number | undefined> {
  const signal = AbortSignal.timeout(timeLimitMs)
  const read = async (...args: string[]) =>
    (await runGit(lib, cwd, args, { signal })).stdout.split('\n').filter(Boolean)
  try {
    refuseOptionLike(...Object.values(revisions))
    // Fixed here: a ref that moved between the tests would mix two answers.
    const [base = '', head = ''] = await read('rev-parse', `${revisions.base}^{commit}`, `${revisions.head}^{commit}`)
    const forkPoint = revisions.forkPoint ?? (await lib.forRepo(cwd).refs.getMergeBase(base, head, {}, signal))
    await using test = createReverseApplyTest(lib, cwd, base, signal)
    if (forkPoint && (await test.holdsChange(forkPoint, head))) return 0

    const lines = await read(
      'rev-list',
      '--topo-order',
      '--parents',
      head,
      `^${base}`,
      ...(forkPoint ? [`^${forkPoint}`] : []),
      '--',
    )
    const own = lines.map((line): OwnCommit => {
      const [sha = '', ...parents] = line.split(' ')
      return { sha, parents }
    })
    const ownCommits = own.filter(({ parents }) => parents.length === 1).map(({ sha }) => sha)
    const equivalent = forkPoint
      ? await findEquivalentCommits(lib, cwd, { base, forkPoint, head, ownCommits }, signal)
      : undefined
    if (equivalent?.whole) return 0
    const unlanded = own.filter(({ sha }) => !equivalent?.commits.has(sha))
    const isLinear = ownCommits.length === own.length
    return await refine(unlanded, test, isLinear ? forkPoint : undefined, enough).catch(() => unlanded.length)
  } catch {
    return undefined
  }
}

/** Newest first. Once all up to a commit has landed as one squashed change, only the commits after it count. */
async function refine(
  commits: readonly OwnCommit[],
  test: ReverseApplyTest,
  forkPoint: string | undefined,
  enough: number,
): Promise<number> {
  if (commits.length > maxRefinedCommits) return commits.length
  let count = 0
  for (const { sha, parents } of commits) {
    if (count >= enough || (forkPoint && (await test.holdsChange(forkPoint, sha)))) break
    if (parents.length !== 1 || !(await test.holdsChange(parents[0]!, sha))) count++
  }
  return count
}
