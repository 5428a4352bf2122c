import { access, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { LruCache } from '#common/collections/lru-cache.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { findFailureReason } from '#backend/git/errors/classify-failure.ts'
import { CommitError } from '#backend/git/errors/commit-errors.ts'
import { localize } from '#backend/git/errors/messages.ts'
import { PausedOperationAbortError, PausedOperationContinueError } from '#backend/git/errors/paused-operation-errors.ts'
import { GitError } from '#backend/git/process/errors.ts'
import { wholeMessageConfigs } from '#backend/git/process/message-configs.ts'
import { logReadConfigs } from '#backend/git/process/read-configs.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import type { SubProviderContext } from '../context.ts'
import { goOnWithout } from '../failed-reads.ts'
import { readDotGitFile, readMarkedOperation, scanGitDir, type MarkedOperation } from './markers.ts'
import type { CutOffStep, GitPausedOperationStatus, PausedOperationsGitSubProvider } from './types.ts'
import { keepRebasedMessage, keepWholeMessage, removeHints } from './whole-message.ts'

/** Git puts a message with those that it is squashed with before it applies the commit, and would do so once more. */
async function takeBackSquashedMessage(gitDir: string, step: string): Promise<void> {
  const read = (name: string) => readDotGitFile(gitDir, ['rebase-merge', name], { trim: false })
  const [fixups = '', messages = ''] = await Promise.all([read('current-fixups'), read('message-squash')])
  const squashed = fixups.trim().split('\n')
  const sha = squashed.pop()?.split(' ')[1]
  if (!sha || !step.includes(sha)) return
  // Behind the message that all others are squashed into.
  const number = squashed.length + 2
  const earlier = new RegExp(`^[^]*(?=\\n\\S+ .*#${number}\\b.*:\\n)`).exec(messages)?.[0]
  if (earlier !== undefined) await replaceFile(join(gitDir, 'rebase-merge/message-squash'), earlier)
  await replaceFile(join(gitDir, 'rebase-merge/current-fixups'), squashed.join('\n'))
}

async function repeatStep(gitDir: string, step: string): Promise<void> {
  const file = ['rebase-merge', 'git-rebase-todo']
  const steps = (await readDotGitFile(gitDir, file, { throw: true })) ?? ''
  await takeBackSquashedMessage(gitDir, step)
  if (!steps.startsWith(step)) await replaceFile(join(gitDir, ...file), `${step}\n${steps}\n`)
}

export function createPausedOperationsSubProvider({
  git,
  cache,
  indexRefresher,
  hooks,
  provider,
}: SubProviderContext): PausedOperationsGitSubProvider {
  const commitMessageCache = new LruCache<string, { sha: string; message: string }>({ maxEntries: 64 })
  const gitDirOf = async (repoPath: string) => (await provider.config.getGitDir(repoPath)).uri

  function announce(repoPath: string): void {
    hooks.cache.onReset(repoPath, 'branches', 'status')
    hooks.repository.onChanged(repoPath, ['head', 'heads', 'index'])
  }

  /** A repository with ref tables has no files for these. Git is asked only while a message waits for its commit. */
  async function findPickInTables(
    cwd: string,
    gitDir: string,
    cancellation?: AbortSignal,
  ): Promise<MarkedOperation | undefined> {
    const names = new Set(await readdir(gitDir))
    if (!names.has('reftable') || !names.has('MERGE_MSG')) return undefined
    for (const type of ['cherry-pick', 'revert'] as const) {
      const ref = type === 'revert' ? 'REVERT_HEAD' : 'CHERRY_PICK_HEAD'
      const options = { cwd, cancellation, expectedExitCodes: [1] }
      const sha = (await git.run(options, 'rev-parse', '--verify', '--quiet', ref)).stdout.trim()
      if (sha) return { type, incoming: { name: sha, sha }, commit: { sha } }
    }
    return undefined
  }

  /** Git makes a commit before it asks for its new message, and may have ended while the person wrote that. */
  async function awaitedMessage(cwd: string, { step, sha }: CutOffStep): Promise<boolean> {
    if (!step.startsWith('r')) return false
    const args = ['--cherry-pick', '--right-only', `HEAD...${sha}`, '^HEAD^@', '--']
    return !(await git.run({ cwd }, 'rev-list', ...args)).stdout.includes(sha)
  }

  /** Git stops a series at a commit that local changes are in the way of, and would go on with the one after it. */
  async function repeatRefusedPick(repoPath: string, gitDir: string): Promise<void> {
    const read = (...segments: string[]) => readDotGitFile(gitDir, segments)
    const [todo, tip, message] = await Promise.all([
      read('sequencer', 'todo'),
      read('sequencer', 'abort-safety'),
      read('MERGE_MSG'),
    ])
    const [step, next] = todo?.split('\n') ?? []
    if (!step || step === next || message !== undefined) return
    // Else the person has committed it by hand.
    if (tip === (await provider.refs.validateReference(repoPath, 'HEAD', { force: true })))
      await replaceFile(join(gitDir, 'sequencer/todo'), `${step}\n${todo}\n`)
  }

  /**
   * Git has no word of its own when a hook refuses a commit, and what the hook prints may read like anything: git exits with 1,
   * is where it was, and nothing is left to resolve. A rebase runs none that check.
   */
  async function isHookRefusal(repoPath: string, { type, commit }: GitPausedOperationStatus, err: unknown) {
    if (type === 'rebase' || !(err instanceof GitError) || err.exitCode !== 1) return false
    if ((await provider.status.getConflictingFiles(repoPath)).length > 0) return false
    if (type === 'merge') return true
    const now = await pausedOps.getPausedOperationStatus(repoPath, { force: true })
    if (!commit || now?.commit?.sha !== commit.sha) return false
    const { files } = await provider.status.readStatus(repoPath, { untracked: 'no', branch: false })
    return files.some((file) => file.staged)
  }

  const pausedOps: PausedOperationsGitSubProvider = {
    async hasPausedOperation(repoPath, signal) {
      const gitDir = await gitDirOf(repoPath)
      const markers = await scanGitDir(gitDir)
      throwIfCancelled(signal)
      const hasSequencer = markers.delete('sequencer')
      if (markers.size > 0) return true
      if (hasSequencer && (await unlessMissing(access(`${gitDir}/sequencer/todo`).then(() => true)))) return true
      return (await findPickInTables(repoPath, gitDir, signal)) !== undefined
    },

    // Read from the files every time, which costs less than finding out whether a kept answer still holds.
    async getPausedOperationStatus(repoPath, { force } = {}, signal) {
      if (!force) await cache.validateBeforeRead(repoPath)
      const gitDir = await gitDirOf(repoPath)
      const operation = await unlessMissing(
        readMarkedOperation(gitDir).then((marked) => marked ?? findPickInTables(repoPath, gitDir, signal)),
      )
      throwIfCancelled(signal)
      if (operation?.commit)
        operation.commit.message = await pausedOps.getCommitMessage(repoPath, operation.commit.sha, signal)
      return operation && { ...operation, repoPath }
    },

    async getCommitMessage(repoPath, sha, signal) {
      const known = commitMessageCache.get(repoPath)
      if (known?.sha === sha) return known.message
      refuseOptionLike(sha)
      const options = { cwd: repoPath, configs: logReadConfigs, errors: 'ignore', cancellation: signal } as const
      const message = (await git.run(options, 'log', '-1', '--format=%B', sha, '--')).stdout.trim()
      if (message) commitMessageCache.set(repoPath, { sha, message })
      return message || undefined
    },

    async abortPausedOperation(repoPath, { quit } = {}) {
      const operation = await pausedOps.getPausedOperationStatus(repoPath, { force: true })
      if (!operation) return
      const args = [operation.type, quit ? '--quit' : '--abort']
      try {
        // With its submodules git would reset the work in them, which no operation has touched.
        const configs = ['-c', 'submodule.recurse=false']
        await indexRefresher.refreshAfter(repoPath, () => git.run({ cwd: repoPath, timeout: 0, configs }, ...args))
      } catch (err) {
        Logger.error(err, 'abortPausedOperation failed')
        const reason = findFailureReason('paused-operation-abort', err)
        throw new PausedOperationAbortError({ reason, operation, gitCommand: { repoPath, args } }, err)
      } finally {
        announce(repoPath)
      }
    },

    async continuePausedOperation(repoPath, options = {}) {
      const { skip = false, messageEditor, editorEnv, env, onSpawn, allowEmpty } = options
      const operation = await pausedOps.getPausedOperationStatus(repoPath, { force: true })
      if (!operation) return
      if (skip && operation.type === 'merge') throw new Error(localize('Skipping a merge is not supported'))

      const commitArgs = ['commit', '--allow-empty', '--no-edit']
      const continueArgs = [operation.type, skip ? '--skip' : '--continue']
      const editing = messageEditor && {
        configs: ['-c', `core.editor=${messageEditor}`],
        env: { ...env, ...editorEnv, GIT_EDITOR: messageEditor },
        correlationKey: 'paused-op-continue-headless',
      }
      // Where somebody edits the message, git's hints stand in it as comments.
      const isEdited = skip || messageEditor !== undefined
      const gitDir = await gitDirOf(repoPath)
      const keepMessage = operation.type === 'rebase' ? keepRebasedMessage : isEdited ? () => [] : keepWholeMessage
      const configs = await keepMessage(gitDir)
      let args = commitArgs
      const { cutOff } = operation
      if (cutOff && !skip && !(await awaitedMessage(repoPath, cutOff))) await repeatStep(gitDir, cutOff.step)
      const isPick = operation.type === 'cherry-pick' || operation.type === 'revert'
      if (isPick && !operation.commit && !skip) await repeatRefusedPick(repoPath, gitDir)
      try {
        if (allowEmpty) await git.run({ cwd: repoPath, env }, ...args)
        args = continueArgs
        await indexRefresher.refreshAfter(repoPath, () =>
          git.run({ cwd: repoPath, timeout: 0, env, configs, onSpawn, ...editing }, ...args),
        )
      } catch (err) {
        // At the next conflict git wrote its hints behind our comment character, by which no other git knows them.
        if (configs === wholeMessageConfigs)
          await removeHints(gitDir).catch(goOnWithout("removing git's hints from a message"))
        if (await isHookRefusal(repoPath, operation, err))
          throw new CommitError({ reason: 'other', gitCommand: { repoPath, args } }, err)
        // Git's advice after a failed signature is worded like that after a conflict.
        let reason = findFailureReason('signing', err) ? 'other' : findFailureReason('paused-operation-continue', err)
        // A rebase names conflicts for whatever isn't staged.
        if (reason === 'unmergedFiles' && (await provider.status.getConflictingFiles(repoPath)).length === 0)
          reason = 'unstagedChanges'
        // The commit by hand has ended the operation already.
        if (allowEmpty && args === continueArgs && reason === 'nothingToContinue') return
        Logger.error(err, 'continuePausedOperation failed')
        throw new PausedOperationContinueError(
          { reason, operation, skip: skip && args === continueArgs, gitCommand: { repoPath, args } },
          err,
        )
      } finally {
        announce(repoPath)
      }
    },
  }
  return pausedOps
}
