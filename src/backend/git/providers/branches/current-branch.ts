/*
 * Finds out where a worktree's HEAD stands: on a branch, on a bare commit or in a rebase. Git's
 * own files are read first, and git is run for what they don't tell. The cached reference holds
 * name, commit and upstream; getCurrentBranch starts from it and adds the rebased branch, date,
 * worktree and metadata. getCurrentHead doesn't use that reference and reads HEAD anew.
 */
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { normalizePath } from '#backend/git/paths.ts'
import { readSmallFile } from '#backend/git/process/git-dir-files.ts'
import { readHeadState } from '#backend/git/process/head-state.ts'
import { logReadConfigs } from '#backend/git/process/read-configs.ts'
import { _GitBranch, parseBranchUpstream } from '#backend/git/records/branch.ts'
import { detachedHeadName, headsPrefix, isDetachedHeadName, localBranchName } from '#backend/git/records/ref-names.ts'
import { createReference } from '#backend/git/records/reference.ts'
import type { SubProviderContext } from '../context.ts'
import { getRef } from '../refs/ref-list.ts'
import type { CurrentBranchReads } from './types.ts'

export function createCurrentBranchReads({ git, cache, provider }: SubProviderContext): CurrentBranchReads {
  async function askGit(cwd: string, cancellation: AbortSignal | undefined, ...args: string[]) {
    // Both quiet queries below exit with 1 when there is nothing to tell, which becomes undefined
    // here rather than an error.
    const { stdout } = await git.run({ cwd, cancellation, expectedExitCodes: [1] }, ...args)
    return stdout.trim() || undefined
  }

  const readHeadSha = (path: string, signal?: AbortSignal) =>
    askGit(path, signal, 'rev-parse', '--verify', '-q', 'HEAD^{commit}')

  /** Nothing while HEAD is detached. */
  async function readAttachedBranch(path: string, signal?: AbortSignal) {
    const state = await readHeadState(path, cache)
    if (state === 'detached') return undefined
    // Git is asked only when the files didn't name a branch.
    return localBranchName(state?.branch ?? (await askGit(path, signal, 'symbolic-ref', '-q', 'HEAD')))
  }

  /** Nothing without a rebase; no branch for the rebase of a detached HEAD. */
  async function readRebase(path: string): Promise<{ branch: string | undefined } | undefined> {
    const { uri } = await provider.config.getGitDir(path)
    // Git has two rebase backends, each with its own folder. The file is looked for rather than
    // the folder, because git am uses rebase-apply without a head-name.
    for (const folder of ['rebase-apply', 'rebase-merge']) {
      const name = await readSmallFile(`${uri}/${folder}/head-name`).catch(() => undefined)
      // refs/heads/topic gives topic. The rebase of a detached HEAD has other text here, which
      // gives no branch but still counts as a rebase.
      if (name !== undefined) return { branch: localBranchName(name.trim()) }
    }
    return undefined
  }

  async function readCurrentHeadBranch(path: string, signal?: AbortSignal) {
    const branch = await readAttachedBranch(path, signal)
    // A rebase detaches HEAD, so an attached branch saves the look into its folders.
    const rebase = branch === undefined ? await readRebase(path) : undefined
    return { branch: branch ?? rebase?.branch, rebasing: rebase !== undefined }
  }

  async function readReference(path: string, signal: AbortSignal) {
    const [branch, refs] = await Promise.all([readAttachedBranch(path, signal), provider.refs.getRefs(path, signal)])
    const record = branch === undefined ? undefined : getRef(refs, headsPrefix + branch)
    // An unborn branch isn't in the list, nor does git find a commit for it: it keeps its name and
    // has no sha.
    const sha = record?.objectname ?? (await readHeadSha(path, signal))
    const name = branch ?? (sha && detachedHeadName(sha))
    if (!name) return undefined
    // Only whether the upstream still exists is told here, from the same list; the distance to it
    // isn't measured.
    const upstream = record && parseBranchUpstream(record, getRef(refs, record.upstream) ? '' : 'gone')
    return createReference(branch ?? 'HEAD', path, { refType: 'branch', name, remote: false, sha, upstream })
  }

  async function readCommitDate(cwd: string, sha: string, cancellation?: AbortSignal) {
    // A commit's date can't change, so the result may be cached by its sha.
    const options = { cwd, cancellation, configs: logReadConfigs, caching: { cache: cache.gitResults } }
    const { stdout } = await git.run(options, 'log', '-n1', '--format=%ct', sha, '--')
    // Git gives seconds and Date takes milliseconds: 86400 becomes 86400000, the start of 2
    // January 1970 in UTC.
    return new Date(Number(stdout) * 1000)
  }

  const reads: CurrentBranchReads = {
    async getCurrentHead(repoPath, options, signal) {
      // Comes first, as the rebase files are read directly and not through git.run.
      git.assertPathTrusted(repoPath)
      const [head, sha] = await Promise.all([
        readCurrentHeadBranch(repoPath, signal),
        options?.sha ? readHeadSha(repoPath, signal) : undefined,
      ])
      // The rebase files are read without the signal, so a cancellation meanwhile would go
      // unnoticed.
      throwIfCancelled(signal)
      return { ...head, sha }
    },

    getCurrentBranchReference: (repoPath, cancellation) =>
      cache.currentBranchReference.getOrCreate(
        repoPath,
        (_controller, signal) => readReference(normalizePath(repoPath), signal),
        { cancellation },
      ),

    async getCurrentBranch(path, signal) {
      const reference = await reads.getCurrentBranchReference(path, signal)
      if (!reference) return undefined
      const { repoPath, sha, upstream } = reference
      const [rebase, date, defaultWorktreePath, metadata] = await Promise.all([
        isDetachedHeadName(reference.name) ? readRebase(repoPath) : undefined,
        sha === undefined ? undefined : readCommitDate(repoPath, sha, signal),
        provider.config.getDefaultWorktreePath(repoPath),
        provider.branches.getBranchMetadataMap(repoPath),
      ])
      // In a rebase the branch's name replaces that of the detached commit, while sha and date
      // remain those of HEAD.
      const name = rebase?.branch ?? reference.name
      return new _GitBranch({
        repoPath,
        refName: headsPrefix + name,
        current: true,
        rebasing: rebase !== undefined,
        date,
        sha,
        upstream,
        worktree: { path: repoPath, isDefault: repoPath === defaultWorktreePath },
        metadata: metadata.get(name),
      })
    },
  }
  return reads
}
