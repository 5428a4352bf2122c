import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import type { RepositoryHandle } from '#backend/repos/library/repository-handle.ts'
import { currentBranchOf, resolveRef } from '../engine/git-port.ts'
import { resolveSyncTarget } from '../engine/sync-target.ts'
import { findFirstCommit } from './apply-compose.ts'
import { branchTip, readHead } from './capture.ts'
import { ComposePreconditionError } from './compose-errors.ts'
import type { ComposeHunk } from './hunks.ts'
import type { ComposeDepth } from './plan-compose.ts'
import type { ComposeSource } from './plan.ts'

export interface ComposeWish {
  /** A branch whose commits are regrouped; without one, the changes that are not committed. */
  source: string | undefined
  /** The first commit to regroup, in place of all that the branch has. Without a source, of the branch that is checked out. */
  from: string | undefined
  /** Regroups commits together with the changes on top of them. */
  withChanges: boolean
  /** A new branch for the result; without one, the source is rewritten. */
  target: string | undefined
  /** False puts the new branch in the place of the source. */
  keepOriginal: boolean
  /** Files and folders that stay as they are. */
  exclude: readonly string[]
  instructions: string | undefined
  depth: ComposeDepth
}

export async function findMergeTarget(repo: RepositoryHandle, branch: string, named?: string): Promise<string> {
  const target = await resolveSyncTarget(repo, named, branch, named !== undefined)
  if (target) return target
  if (named !== undefined) throw new ComposePreconditionError(`'${branch}' did not start from '${named}'.`)
  throw new ComposePreconditionError(
    `The branch that '${branch}' started from is not known. Set its merge target first.`,
  )
}

export async function findComposeSource(
  repo: RepositoryHandle,
  git: SyncGitPort,
  { source, from, withChanges }: ComposeWish,
): Promise<ComposeSource> {
  await readHead(git)
  const isRange = from !== undefined || withChanges
  const name = source ?? (isRange ? await currentBranchOf(git) : null)
  if (name === null) {
    if (isRange) throw new ComposePreconditionError('No branch is checked out here. Name the one to compose.')
    return { type: 'workdir', stagedOnly: false, noUntracked: false }
  }
  if (!isRange) return { type: 'branch', name, mergeTarget: await findMergeTarget(repo, name) }
  return {
    type: 'commit-range',
    branch: name,
    from: from ? await resolveRef(git, from) : await findFirstCommit(git, name, await findMergeTarget(repo, name)),
    to: await branchTip(git, name),
    ...(withChanges && { includeWorkdir: {} }),
  }
}

/** Whether a file is of a kind whose lines are secrets more often than not. Its name says enough to group them. */
export const holdsSecrets = ({ fileName }: ComposeHunk): boolean =>
  /(?:^|\/)(?:\.env(?:\.[^/]*)?|[^/]*\.(?:pem|key|p12|pfx)|id_[a-z0-9]+)$/i.test(fileName)

export const filterOf = (exclude: readonly string[] = []) =>
  exclude.length === 0
    ? undefined
    : ({ fileName }: ComposeHunk) =>
        !exclude.some((path) => fileName === path || fileName.startsWith(`${path.replace(/\/$/, '')}/`))
