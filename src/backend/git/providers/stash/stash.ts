/*
 * Reads and changes the stashes of a repository by running git. The list goes through
 * `cache.stashes` by repository path, while the files of a stash are read anew at each call, first
 * from the stash commit and then from its third parent if it has one. Saving and applying go
 * through `write`, which hands the git run to the index refresher. When git fails in those two,
 * the failure becomes an error with a reason, except that conflicts while applying are a normal
 * result.
 */
import { findFailureReason } from '#backend/git/errors/classify-failure.ts'
import { StashApplyError, StashPushError } from '#backend/git/errors/working-tree-errors.ts'
import { logFileToChange, stashRecordToCommit } from '#backend/git/parsers/log-commits.ts'
import { createLogParser, createLogParserWithChanges } from '#backend/git/parsers/log.ts'
import { GitError } from '#backend/git/process/errors.ts'
import { logReadConfigs } from '#backend/git/process/read-configs.ts'
import { literalPathspec, refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import type { _GitCommit } from '#backend/git/records/commit.ts'
import type { _GitFileChange } from '#backend/git/records/file-change.ts'
import type { SubProviderContext } from '../context.ts'

export interface GitStash {
  repoPath: string
  /** The stashes by sha, the newest first. */
  stashes: Map<string, _GitCommit>
}

interface SaveOptions {
  message?: string
  includeUntracked?: boolean
  keepIndex?: boolean
  paths?: readonly string[]
}

export interface StashGitSubProvider {
  getStash(repoPath: string, signal?: AbortSignal): Promise<GitStash>
  /** With the untracked files that the entry holds. */
  getStashCommitFiles(repoPath: string, sha: string, signal?: AbortSignal): Promise<_GitFileChange[]>
  /** @uncalled */
  saveStash(repoPath: string, options?: SaveOptions): Promise<void>
  /** An entry that conflicts is kept, also with `deleteAfter`. */
  applyStash(repoPath: string, stashName: string, options?: { deleteAfter?: boolean }): Promise<{ conflicted: boolean }>
  /** The numbers shift with every new entry; with `sha` only that very entry goes. */
  deleteStash(repoPath: string, stashName: string, sha?: string): Promise<void>
}

/**
 * `%gd` is the entry's place in the list, such as `stash@{0}`, and `%gs` its reflog message. The
 * place is no lasting name: after one more push the same commit is `stash@{1}`.
 */
const stashParser = createLogParser({
  sha: '%H',
  parents: '%P',
  stashName: '%gd',
  summary: '%gs',
  commitSubject: '%s',
  authorDate: '%at',
  committedDate: '%ct',
})
const filesParser = createLogParserWithChanges({ parents: '%P' })

export function createStashSubProvider({
  git,
  cache,
  indexRefresher,
  provider,
}: SubProviderContext): StashGitSubProvider {
  // Saving, applying and popping can change the index, so they run inside the refresher. Dropping
  // touches neither index nor files and does without it.
  const write = (repoPath: string, args: string[]) =>
    indexRefresher.refreshAfter(repoPath, () => git.run({ cwd: repoPath, notify: 'infer' }, ...args))

  // A stash is a merge commit, for which `git log` shows no changes by default. `-m
  // --first-parent` compares it with its first parent, the commit it was made on. The `--` at the
  // end keeps git from taking the sha for a path.
  async function readChanges(repoPath: string, sha: string, signal: AbortSignal | undefined) {
    const options = { cwd: repoPath, configs: logReadConfigs, cancellation: signal }
    const { stdout } = await git.run(
      options,
      'log',
      ...filesParser.arguments,
      '-n1',
      '-m',
      '--first-parent',
      '-M',
      sha,
      '--',
    )
    const [record] = filesParser.parse(stdout)
    return record ?? { parents: '', files: [] }
  }

  return {
    getStash: (repoPath, cancellation) =>
      cache.stashes.getOrCreate(
        repoPath,
        async (_controller, signal) => {
          // Git gets the signal that the cache passes in, not the caller's own, which goes to
          // `getOrCreate` instead.
          const [{ stdout }, user] = await Promise.all([
            git.run(
              { cwd: repoPath, configs: logReadConfigs, cancellation: signal },
              'stash',
              'list',
              ...stashParser.arguments,
            ),
            provider.config.getCurrentUser(repoPath),
          ])
          const entries = Array.from(
            stashParser.parse(stdout),
            (record) => [record.sha, stashRecordToCommit(record, repoPath, user)] as const,
          )
          return { repoPath, stashes: new Map(entries) }
        },
        { cancellation },
      ),

    async getStashCommitFiles(repoPath, sha, signal) {
      refuseOptionLike(sha)
      const { parents, files } = await readChanges(repoPath, sha, signal)
      // The parents are the base commit, the saved index and, only if untracked files were
      // stashed, a commit with those. So `a b c` gives `c`, while `a b` gives undefined and saves
      // the second read.
      const untrackedCommit = parents.split(' ')[2]
      const untracked = untrackedCommit ? (await readChanges(repoPath, untrackedCommit, signal)).files : []
      // Git reports the files of the third parent as added, because that commit has no parent
      // itself. The status is overwritten so that they can be told from files added to the index.
      return [...files, ...untracked.map((file) => ({ ...file, status: '?' as const }))].map((file) =>
        logFileToChange(file, repoPath),
      )
    },

    async saveStash(repoPath, { message, includeUntracked, keepIndex, paths } = {}) {
      // An empty list must stop here: `--` with no path after it would stash every change.
      if (paths?.length === 0) throw new StashPushError({ reason: 'nothingToSave' })
      const args = ['stash', 'push']
      if (includeUntracked) args.push('--include-untracked')
      if (keepIndex) args.push('--keep-index')
      if (message) args.push('--message', message)
      if (paths) args.push('--', ...paths.map(literalPathspec))
      const gitCommand = { repoPath, args }
      const result = await write(repoPath, args).catch((err: unknown) => {
        if (!(err instanceof GitError)) throw err
        throw new StashPushError({ reason: findFailureReason('stash-push', err) ?? 'other', gitCommand }, err)
      })
      // Git exits with success when there was nothing to stash, so only its output tells.
      if (result.stdout.startsWith('No local changes to save'))
        throw new StashPushError({ reason: 'nothingToSave', gitCommand })
    },

    async applyStash(repoPath, stashName, { deleteAfter } = {}) {
      refuseOptionLike(stashName)
      const args = ['stash', deleteAfter ? 'pop' : 'apply', stashName]
      try {
        await write(repoPath, args)
        return { conflicted: false }
      } catch (err) {
        if (!(err instanceof GitError)) throw err
        // Conflicts are looked for first, because git fails for them too, though it has already
        // written to the working tree.
        if (findFailureReason('merge', err) === 'conflicts') return { conflicted: true }
        throw new StashApplyError(
          { reason: findFailureReason('stash-apply', err) ?? 'other', gitCommand: { repoPath, args } },
          err,
        )
      }
    },

    async deleteStash(repoPath, stashName, sha) {
      refuseOptionLike(stashName)
      // If the caller saw a sha at `stash@{0}` and another stash was pushed since, that name now
      // resolves to the new commit, and the drop is refused.
      if (sha && (await git.run({ cwd: repoPath }, 'rev-parse', '--verify', stashName)).stdout.trim() !== sha)
        throw new Error(`Unable to delete ${stashName} because it is another stash by now`)
      await git.run({ cwd: repoPath, notify: 'infer' }, 'stash', 'drop', stashName)
    },
  }
}
