import type { WorkspaceTarget } from '#common/records/workspace-target.ts'
import type { RepoConfigOf } from '#common/tasks/repo-config.ts'
import { isValidRefName } from '#backend/git/process/classify.ts'
import { strangersPullRefs } from '#backend/repos/provenance/code-sources.ts'
import { checkBranchName } from '#backend/tasks/places/branch-names.ts'
import type { ActionableEvent } from '../records.ts'
import { pullRequestNumberOf } from './event-item.ts'
import { fastForwardWorktree, type FastForwardOperations } from './fast-forward.ts'
import type { RepoPlace } from './place-choice.ts'

export interface RepoOperations {
  clone(url: string, parentPath: string): Promise<string>
  registerRepo(path: string): Promise<{ id: string; path: string }>
  remoteFor(repoPath: string, event: ActionableEvent): Promise<string | undefined>
  defaultBranch(repoPath: string, remote: string | undefined): Promise<string | undefined>
  /** The new name of the default branch. Asked when the one that `defaultBranch` answered is gone from the remote. */
  renamedDefaultBranch(repoPath: string, remote: string): Promise<string | undefined>
  /** Whether a branch exists. One of a remote is fetched. */
  baseExists(repoPath: string, remote: string | undefined, branch: string): Promise<boolean>
  fetch(repoPath: string, remote: string, refspec: string): Promise<unknown>
  resolveRef(repoPath: string, ref: string): Promise<string | null>
  warn(message: string, facts: Record<string, unknown>): void
}

export interface PullRequestRead {
  snapshot?: { headBranch?: string | null; headIsFork?: boolean | null; baseBranch?: string }
  /** Why there is no snapshot. */
  error?: string
}

const onRemote = (remote: string | undefined, branch: string) => (remote ? `${remote}/${branch}` : branch)

/** The plain name of a base branch. It is checked, because it becomes part of a refspec. */
function normalizeBase(name: string, remote: string | undefined): string {
  const short = name.trim().replace(/^refs\/(?:heads|remotes)\//, '')
  const branch = remote && short.startsWith(`${remote}/`) ? short.slice(remote.length + 1) : short
  checkBranchName(branch)
  return branch
}

/** The prefix of refs for pull requests by the repository's own people. */
const ownPullRefs = 'refs/orvane/pull/'

type PullFetch = Pick<RepoOperations, 'fetch' | 'resolveRef'>

/**
 * Fetches the head of a pull request and answers the local ref. An agent may use the code from there, and the ref's
 * name tells whose it is.
 */
async function fetchPullRef({ fetch }: PullFetch, repoPath: string, remote: string, number: number, isOwn: boolean) {
  const ref = `${isOwn ? ownPullRefs : strangersPullRefs}${number}`
  await fetch(repoPath, remote, `+refs/pull/${number}/head:${ref}`)
  return ref
}

/** Updates the ref that an earlier run has fetched. */
export async function refreshPullRef(ops: PullFetch, repoPath: string, remote: string, number: number) {
  const [own, strangers] = await Promise.all(
    [ownPullRefs, strangersPullRefs].map((prefix) => ops.resolveRef(repoPath, `${prefix}${number}`)),
  )
  return fetchPullRef(ops, repoPath, remote, number, Boolean(own && !strangers))
}

async function locate(ops: RepoOperations, place: RepoPlace): Promise<{ id: string; path: string }> {
  if (place.kind === 'clone') return ops.registerRepo(await ops.clone(place.url, place.parentPath))
  return place.repoId ? { id: place.repoId, path: place.repoPath } : ops.registerRepo(place.repoPath)
}

export async function prepareAutomationRepo(
  ops: RepoOperations,
  event: ActionableEvent,
  place: RepoPlace,
  readPullRequest: () => Promise<PullRequestRead>,
): Promise<{ repo: RepoConfigOf<'new-branch'>; workspace: WorkspaceTarget }> {
  const { id: repoId, path: repoPath } = await locate(ops, place)
  const remote = await ops.remoteFor(repoPath, event)
  const newBranch = { repoId, repoPath, strategy: 'new-branch', ...(remote && { upstreamRemote: remote }) } as const
  const where = remote ? ` on ${remote}` : ''

  async function fromBase(wanted: string | undefined, readError?: string) {
    const name = wanted ?? (await ops.defaultBranch(repoPath, remote))
    if (!name) {
      const unread = readError ? `The pull request could not be read (${readError}). ` : ''
      throw new Error(`${unread}No default branch was found${where}. Give the automation a base branch.`)
    }
    let branch = normalizeBase(name, remote)
    let exists = await ops.baseExists(repoPath, remote, branch)
    const renamed = !exists && !wanted && remote && (await ops.renamedDefaultBranch(repoPath, remote))
    if (renamed) {
      branch = normalizeBase(renamed, remote)
      exists = await ops.baseExists(repoPath, remote, branch)
    }
    if (!exists) {
      throw new Error(`Base branch '${branch}' was not found${where}.`)
    }
    const baseBranch = onRemote(remote, branch)
    return { repo: { ...newBranch, baseBranch }, workspace: { kind: 'worktree', startsAt: baseBranch } as const }
  }

  const number = pullRequestNumberOf(event)
  if (number === undefined) return fromBase(event.baseBranch)
  if (!remote) throw new Error(`Pull request #${number} needs a remote to fetch it from.`)
  const { snapshot: { headBranch, headIsFork, baseBranch } = {}, error } = await readPullRequest()
  const isOwn = headIsFork === false
  const pullRef = await fetchPullRef(ops, repoPath, remote, number, isOwn)
  if (headBranch && isOwn && isValidRefName(headBranch)) {
    return {
      repo: { ...newBranch, baseBranch: pullRef, baseRefOverride: 'local' },
      workspace: { kind: 'worktree', startsAt: `pull request #${number}`, pullRequest: true, headBranch, remote },
    }
  }
  if (!headBranch) {
    const facts = { runId: event.id, pullRequest: number }
    ops.warn("could not read a pull request's head branch; starting from its base", facts)
  }
  // A stranger's code is not checked out: its settings would tell an unattended agent what to run.
  const { repo, workspace } = await fromBase(baseBranch ?? event.baseBranch, error)
  return { repo, workspace: { ...workspace, forkHeadRef: pullRef } }
}

/** Brings the worktree of a schedule to the tip of its base. Answers whether it is there. */
export async function refreshScheduleWorktreeBase(
  ops: RepoOperations & FastForwardOperations,
  event: ActionableEvent,
  { repoPath, path, branch }: { repoPath: string; path: string; branch: string | null },
): Promise<boolean> {
  if (!branch) return false
  const remote = await ops.remoteFor(repoPath, event)
  const name = event.baseBranch ?? (await ops.defaultBranch(repoPath, remote))
  const base = name && normalizeBase(name, remote)
  if (!base || !(await ops.baseExists(repoPath, remote, base))) return false
  const targetSha = await ops.resolveRef(repoPath, remote ? `refs/remotes/${remote}/${base}` : `refs/heads/${base}`)
  if (!targetSha) return false
  const result = await fastForwardWorktree(ops, { repoPath, worktreePath: path, branch, targetSha })
  if (result.kind === 'reset-failed') throw result.error
  return result.kind === 'fast-forwarded' || result.kind === 'up-to-date'
}
