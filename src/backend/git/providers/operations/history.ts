/*
 * Builds the git command lines for commit, cherry-pick, merge, revert and rebase, and turns their
 * outcome into a result or a typed error. All but commit share one runner that answers a conflict
 * as a result, so callers must look at `conflicted` and not only catch. Revisions from callers are
 * refused if they look like options before git gets them. By default the git runner infers which
 * branch moved, while rebase announces its change itself, whatever the outcome.
 */
import { findFailureReason } from '#backend/git/errors/classify-failure.ts'
import {
  CherryPickError,
  CommitError,
  MergeError,
  RebaseError,
  RevertError,
} from '#backend/git/errors/commit-errors.ts'
import type { GitCommandLine, GitOperationError } from '#backend/git/errors/git-operation-error.ts'
import { localize } from '#backend/git/errors/messages.ts'
import { GitError } from '#backend/git/process/errors.ts'
import type { GitResult } from '#backend/git/process/run-options.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import type { SubProviderContext } from '../context.ts'
import { announceHeadChanged } from './announcements.ts'
import { throwIfSigningError } from './signing-failure.ts'
import type { OperationResult, OperationsGitSubProvider, RebaseOptions, WriteRunOptions } from './types.ts'

type HistoryOperations = Pick<OperationsGitSubProvider, 'commit' | 'cherryPick' | 'merge' | 'rebase' | 'revert'>

/** Git exits with 0 when it has done its work and only the changes that it put aside no longer apply. */
export const leftAutostashConflicts = ({ stdout, stderr }: GitResult): boolean =>
  /^Applying autostash resulted in conflicts/m.test(`${stdout}\n${stderr}`)

/**
 * The keys are the flags and the values say whether they are wanted. `{ '--all': true, '--amend':
 * undefined }` gives `['--all']`. A key built from a missing value, such as `--author=undefined`,
 * falls out because its value is undefined too.
 */
const flags = (options: Record<string, unknown>): string[] => Object.keys(options).filter((flag) => options[flag])

/** The runner reads the head before and after, and announces the branch that moved. */
const movingHeadBranch = { notify: 'infer', timeout: 0 } as const

export function createHistoryOperations(context: SubProviderContext): HistoryOperations {
  const { git, indexRefresher, provider } = context

  const createConflictResult = async (repoPath: string): Promise<OperationResult> => ({
    conflicted: true,
    conflicts: await provider.status.getConflictingFiles(repoPath),
  })

  // Resolves for a clean run and for a conflict, and throws for the rest. A conflict shows in two
  // ways: git exits with 0 but could not put the autostash back, or it fails and `toError` finds
  // the reason `conflicts`. Both end at the last line, which reads the conflicting files.
  async function runUntilConflict(
    gitCommand: GitCommandLine,
    run: WriteRunOptions,
    toError: (failure: GitError) => GitOperationError,
  ): Promise<OperationResult> {
    const { repoPath, args } = gitCommand
    try {
      const result = await indexRefresher.refreshAfter(repoPath, () => git.run({ ...run, cwd: repoPath }, ...args))
      if (!leftAutostashConflicts(result)) return { conflicted: false }
    } catch (err) {
      if (!(err instanceof GitError)) throw err
      // This goes before the reason is looked for, so that a failed signature surfaces as a
      // signing error and not as one of the command's own.
      await throwIfSigningError(context, gitCommand, err)
      const error = toError(err).update({ gitCommand })
      if (error.details.reason !== 'conflicts') throw error
    }
    return createConflictResult(repoPath)
  }

  // Git picks in the order given, so the oldest must come first. For a history A, B, C and the
  // input C, A, rev-list prints A, B, C and the filter leaves A, C. Names that are not full ids,
  // and duplicates, make the counts differ, and then the caller's order stands.
  async function inHistoryOrder(repoPath: string, revs: readonly string[]): Promise<readonly string[]> {
    if (revs.length < 2) return revs
    const { stdout } = await git.run(
      { cwd: repoPath, errors: 'ignore' },
      'rev-list',
      '--topo-order',
      '--reverse',
      ...revs,
      '--',
    )
    const given = new Set(revs)
    const ordered = stdout.split('\n').filter((sha) => given.has(sha))
    return ordered.length === revs.length ? ordered : revs
  }

  return {
    async commit(repoPath, message, { all, allowEmpty, amend, signoff, author, date, sign } = {}, run) {
      const args = [
        'commit',
        ...flags({ '--all': all, '--allow-empty': allowEmpty, '--amend': amend, '--signoff': signoff }),
      ]
      args.push(...flags({ [`--author=${author}`]: author, [`--date=${date}`]: date, '-S': sign }))
      // No editor has put comments into the message, so what begins with `#` is the person's own.
      args.push('--cleanup=whitespace', '-F', '-')
      try {
        // The caller's `run` may replace the defaults before it, but never the directory.
        await git.run({ ...movingHeadBranch, stdin: message, stdinEncoding: 'utf8', ...run, cwd: repoPath }, ...args)
      } catch (err) {
        if (!(err instanceof GitError)) throw err
        const gitCommand = { repoPath, args }
        await throwIfSigningError(context, gitCommand, err, sign)
        // What a hook says comes on the error output, and only git's own word on the other one tells of an empty commit.
        const said = err.exitCode === 1 ? { stdout: err.stdout, stderr: '' } : err
        throw new CommitError({ reason: findFailureReason('commit', said) ?? 'other', gitCommand }, err)
      }
    },

    async cherryPick(repoPath, given, { edit, noCommit } = {}, run) {
      refuseOptionLike(...given)
      const revs = await inHistoryOrder(repoPath, given)
      const args = ['cherry-pick', ...flags({ '-e': edit, '-n': noCommit }), ...revs]
      return runUntilConflict(
        { repoPath, args },
        { ...movingHeadBranch, ...run },
        (err) => new CherryPickError({ reason: findFailureReason('cherry-pick', err) ?? 'other', revs }, err),
      )
    },

    async merge(
      repoPath,
      ref,
      { fastForward, squash, noCommit, spareLocalFiles, message, flags: given = [] } = {},
      run,
    ) {
      refuseOptionLike(ref)
      // An empty message is still passed on with `-m`; only an undefined one leaves the wording to
      // git.
      const args = [
        'merge',
        ...given,
        ...(message === undefined ? [] : ['-m', message]),
        ...flags({
          '--ff-only': fastForward === 'only',
          '--ff': fastForward === true,
          '--no-ff': fastForward === false,
        }),
      ]
      args.push(
        ...flags({ '--squash': squash, '--no-commit': noCommit, '--no-overwrite-ignore': spareLocalFiles }),
        ref,
      )
      return runUntilConflict(
        { repoPath, args },
        { ...movingHeadBranch, configs: spareLocalFiles ? ['-c', 'merge.autoStash=false'] : [], ...run },
        (err) => new MergeError({ reason: findFailureReason('merge', err) ?? 'other', ref }, err),
      )
    },

    async revert(repoPath, refs, { editMessage } = {}, run) {
      refuseOptionLike(...refs)
      // Left undefined, `editMessage` adds neither flag, and git decides by itself whether to open
      // an editor.
      const args = ['revert', ...flags({ '--edit': editMessage, '--no-edit': editMessage === false }), ...refs]
      return runUntilConflict(
        { repoPath, args },
        { ...movingHeadBranch, ...run },
        (err) => new RevertError({ reason: findFailureReason('revert', err) ?? 'other', refs }, err),
      )
    },

    async rebase(repoPath, upstream, options = {}, run) {
      const { args, configs } = rebaseCommand(upstream, options)
      git.assertPathTrusted(repoPath)
      const env: NodeJS.ProcessEnv = {
        ...run?.env,
        ...(options.messageEditor && { GIT_EDITOR: options.messageEditor }),
      }
      // The variable goes before the setting, and the person's own would wait for a person.
      if (options.interactive) env.GIT_SEQUENCE_EDITOR = options.editor ?? env.GIT_SEQUENCE_EDITOR ?? ':'
      try {
        return await runUntilConflict(
          { repoPath, args },
          { configs, timeout: 0, ...run, env },
          (err) => new RebaseError({ reason: findFailureReason('rebase', err) ?? 'other', upstream }, err),
        )
      } finally {
        // A rebase may have moved HEAD before it stopped, so this runs on success, conflict and
        // error alike. No target is named, since `updateRefs` can move other branches too.
        announceHeadChanged(context, repoPath, undefined, { worktreeMoved: true })
      }
    },
  }
}

function rebaseCommand(upstream: string, options: RebaseOptions): { args: string[]; configs: string[] } {
  const { autoStash, interactive, editor, programmaticEditor, autosquash, messageEditor, updateRefs, onto, branch } =
    options
  const { dropEmpty, keepMerges } = options
  refuseOptionLike(upstream, onto, branch)
  if (autosquash && programmaticEditor)
    throw new Error(localize('rebase: autosquash cannot be combined with programmaticEditor'))
  const settings = flags({
    [`sequence.editor=${editor}`]: interactive && editor,
    'rebase.autosquash=false': interactive && programmaticEditor,
    'rebase.abbreviateCommands=false': interactive && programmaticEditor,
    [`core.editor=${messageEditor}`]: messageEditor,
  })
  // Autostash is on unless it is refused with `false`. `autosquash` and `updateRefs` have three
  // states: undefined adds no flag and leaves the choice to the person's settings.
  const switches = flags({
    '--autostash': autoStash !== false,
    '--interactive': interactive,
    '--autosquash': autosquash,
    '--no-autosquash': autosquash === false,
    '--empty=drop': dropEmpty,
    '--rebase-merges': keepMerges,
    '--update-refs': updateRefs,
    '--no-update-refs': updateRefs === false,
  })
  return {
    args: ['rebase', ...switches, ...(onto ? ['--onto', onto] : []), upstream, ...(branch ? [branch] : [])],
    configs: settings.flatMap((setting) => ['-c', setting]),
  }
}
