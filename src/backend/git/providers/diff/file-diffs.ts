/*
 * Diffs one file between revisions or against given text, and finds the pair of versions that
 * follows a revision in the file's history. Paths are tracked across renames by matching a file's
 * old name as well as its new one. The history steps run from commits through the index to the
 * working file, so the log is read first and the status only when the commits run out.
 */
import { isUncommittedRevision, missingRevision, stagedRevision } from '#common/git/revisions.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { LogFileItem } from '#backend/git/parsers/log-files.ts'
import { getRelativePath } from '#backend/git/paths.ts'
import { gitErrorPatterns } from '#backend/git/process/error-patterns.ts'
import type { Git } from '#backend/git/process/git.ts'
import { logReadConfigs } from '#backend/git/process/read-configs.ts'
import { literalPathspec, refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { orderingArguments, renameArgument } from '../commits/log-arguments.ts'
import { commitFilesParser } from '../commits/logs.ts'
import type { CommitOrdering } from '../commits/types.ts'
import type { SubProviderContext } from '../context.ts'
import type { DiffGitSubProvider, FileAtRevision } from './types.ts'

type FileDiffs = Pick<DiffGitSubProvider, 'diff' | 'diffContents' | 'getNextComparisonUris'>

/**
 * The letters are joined, so ['R', 'C', 'D'] gives `--diff-filter=RCD`.
 */
const filterArgument = (filters: readonly string[] | undefined) =>
  filters?.length ? `--diff-filter=${filters.join('')}` : undefined

/**
 * Matching the old name too finds a renamed file by the name it had before the commit.
 */
const findFile = (files: readonly LogFileItem[], path: string) =>
  files.find((file) => file.path === path || file.originalPath === path)

/** What one commit did to a path: by default, whether it renamed, copied or deleted it. @uncalled */
export async function findCommitFileChange(
  git: Git,
  repoPath: string,
  path: string,
  sha: string,
  { ordering, filters = ['R', 'C', 'D'] }: { ordering?: CommitOrdering; filters?: readonly string[] } = {},
): Promise<{ sha: string; file: LogFileItem | undefined } | undefined> {
  refuseOptionLike(sha)
  // The path is not passed to git: limited to one name, git would see a rename as a plain deletion
  // or addition. The file is picked from the parsed record instead.
  const args = [
    'log',
    ...commitFilesParser.arguments,
    '-M',
    ...orderingArguments(ordering),
    '--no-walk',
    filterArgument(filters),
    sha,
    '--',
  ]
  const [record] = commitFilesParser.parse((await git.run({ cwd: repoPath, configs: logReadConfigs }, ...args)).stdout)
  // Undefined means that the commit has no change of the filtered kinds; a record without `file`
  // means that it has some, but not to this path.
  return record && { sha: record.sha, file: findFile(record.files, path) }
}

export function createFileDiffs({ git, provider }: SubProviderContext): FileDiffs {
  const diffs: FileDiffs = {
    async diff(repoPath, path, ref1, ref2, options = {}, signal) {
      refuseOptionLike(ref1, ref2)
      // `originalPath` defaults to `path`, and the Set below then leaves one pathspec. With two
      // names, both reach git, which needs them to pair a rename.
      const { linesOfContext, renames, similarityThreshold, filters, encoding, originalPath = path } = options
      const emptyTree = () => provider.revision.getEmptyTreeSha(repoPath)
      // The commit of a stash's untracked files has no parent.
      const first = ref1?.endsWith('^3^') ? await emptyTree() : ref1
      try {
        return await git.run(
          { cwd: repoPath, configs: await git.getDiffReadConfigs(), encoding, cancellation: signal },
          'diff',
          '--no-ext-diff',
          '--minimal',
          linesOfContext === undefined ? undefined : `-U${linesOfContext}`,
          renames ? renameArgument(similarityThreshold) : undefined,
          filterArgument(filters),
          ...[first, ref2].map((ref) => (ref === stagedRevision ? '--staged' : ref || undefined)),
          '--',
          ...[...new Set([path, originalPath])].map(literalPathspec),
        )
      } catch (err) {
        // Retries only if git complained about exactly the parent that was asked for, as with
        // `main^` when main is a root commit. A bad `ref2` is still raised. The empty tree's sha
        // doesn't end in `^`, so the retry can't repeat itself.
        if (!first?.endsWith('^') || gitErrorPatterns.badRevision.exec(errorMessage(err))?.[1] !== first) throw err
        return diffs.diff(repoPath, path, await emptyTree(), ref2, options, signal)
      }
    },

    async diffContents(repoPath, path, _rev, contents, { similarityThreshold, filters, encoding } = {}) {
      // `--no-index` makes git exit with 1 when the contents differ, so that code must not count
      // as a failure here.
      const options = {
        cwd: repoPath,
        configs: await git.getDiffReadConfigs(),
        stdin: contents,
        encoding,
        expectedExitCodes: [1],
      }
      const args = [
        renameArgument(similarityThreshold),
        '--no-ext-diff',
        '-U0',
        '--minimal',
        filterArgument(filters),
        '--no-index',
      ]
      // The final `-` makes git read the second side from stdin, where the given contents are.
      const { stdout, stderr, exitCode } = await git.run(options, 'diff', ...args, '--', path, '-')
      // Git exits with 1 for a difference, and also for a file that it cannot read.
      if (exitCode === 1 && !stdout && stderr) throw new Error(stderr.trim())
      return stdout
    },

    async getNextComparisonUris(repoPath, given, rev, skip = 0, { ordering } = {}) {
      if (!rev) return undefined
      refuseOptionLike(rev)
      let path = getRelativePath(given, repoPath)
      // A result without `rev` stands for the working file.
      const at = (file: string, revision?: string): FileAtRevision => ({
        repoPath,
        path: file,
        ...(revision && { rev: revision }),
      })
      // What follows the index is the working file, and nothing follows that, so neither case
      // needs the log.
      if (rev === stagedRevision) return { current: at(path, stagedRevision), next: at(path) }
      if (isUncommittedRevision(rev)) return undefined

      // Limits the log to commits that descend from `rev`. The missing revision can't be part of a
      // range, so there the file's whole history is read.
      const range = rev === missingRevision ? [] : ['--ancestry-path', `${rev}..HEAD`]
      const args = [
        'log',
        ...commitFilesParser.arguments,
        ...orderingArguments(ordering),
        '--reverse',
        ...range,
        '--follow',
        '--',
        literalPathspec(path),
      ]
      const { stdout } = await git.run({ cwd: repoPath, configs: logReadConfigs, priority: 'background' }, ...args)

      // The steps begin with the given revision; `--reverse` makes the commits after it follow
      // oldest first.
      const steps = [at(path, rev)]
      for (const { sha, files } of commitFilesParser.parse(stdout)) {
        // Carries the name forward, so that a later step uses the name that the file has in that
        // commit.
        path = findFile(files, path)?.path ?? path
        // `push` returns the new length, so the loop stops once there are `skip` + 2 steps: for a
        // skip of 1, the third step completes the pair.
        if (steps.push(at(path, sha)) > skip + 1) break
      }
      const [current, next] = steps.slice(skip)
      if (current && next) return { current, next }

      // The commits ended before the pair was complete, so the rest comes from the index and the
      // working tree.
      const status = await provider.status.getStatusForFile(repoPath, path)
      const staged = status?.indexStatus && at(status.originalPath ?? status.path, stagedRevision)
      // The last commit is followed by the staged version if there is one, otherwise by the
      // working file.
      if (current) return { current, next: staged ?? at(status?.path ?? path) }
      // `skip` went past the last commit: the pair is then index and working file, or undefined
      // with nothing staged.
      return staged && { current: staged, next: at(status.path) }
    },
  }
  return diffs
}
