import { isCancellation } from '#common/async/cancellation.ts'
import { wholeMessageConfigs } from '#backend/git/process/message-configs.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import type { MergeChanges } from '#backend/git/providers/landed/merge-changes.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { listUnmergedPaths, resolveRef, type OpOptions } from './git-port.ts'

export type StepStatus =
  | { status: 'completed' | 'up-to-date'; conflictedFiles?: never }
  | { status: 'conflicted'; conflictedFiles: string[] }

/**
 * For work in a scratch worktree. A hook would run in a folder that holds nothing but the repository's files, and would
 * hear of commits that may never reach the branch.
 */
export const withoutHooks = ['-c', 'core.hooksPath=/dev/null']

/** Replays the detached HEAD: naming the branch would move it, or fail while it is checked out. */
export function rebaseOnto(
  port: SyncGitPort,
  onto: string,
  upstream: string | undefined,
  { mergeChanges, signal }: OpOptions & { mergeChanges?: MergeChanges | undefined } = {},
): Promise<StepStatus> {
  refuseOptionLike(onto, upstream)
  const rebase = mergeChanges
    ? ['-c', 'rebase.abbreviateCommands=false', 'rebase', '--interactive', '--empty=drop']
    : ['rebase', '--merge']
  return runStep(
    port,
    rebase.concat(['--no-autostash', '--no-autosquash'], ['--onto', onto], ['--end-of-options', upstream ?? onto]),
    { signal, ...(mergeChanges && { env: { GIT_SEQUENCE_EDITOR: mergeChanges.editor }, stdin: mergeChanges.steps }) },
  )
}

export function mergeNoFastForward(
  port: SyncGitPort,
  ref: string,
  message: string | undefined,
  options: OpOptions = {},
): Promise<StepStatus> {
  refuseOptionLike(ref)
  return runStep(
    port,
    ['merge', '--no-edit', '--no-ff', '--no-autostash'].concat(message ? ['-m', message] : [], [
      '--end-of-options',
      ref,
    ]),
    options,
  )
}

/** Goes on with, or gives up, what stopped on conflicts. */
export const createStepDriver = (port: SyncGitPort, operation: 'rebase' | 'merge', options: OpOptions = {}) => ({
  resolveAndContinue: () => runStep(port, [operation, '--continue'], options),
  async abort() {
    await port.exec([...withoutHooks, operation, '--abort'])
  },
})

/** Git would remember what was decided here as the person's own, and repeat it wherever those lines collide again. */
const withoutMemory = ['-c', 'rerere.enabled=false']

async function runStep(
  port: SyncGitPort,
  args: readonly string[],
  options: OpOptions & { env?: NodeJS.ProcessEnv; stdin?: string },
): Promise<StepStatus> {
  const before = await resolveRef(port, 'HEAD', options)
  try {
    await port.exec([...withoutHooks, ...withoutMemory, ...wholeMessageConfigs, ...args], options)
  } catch (err) {
    if (isCancellation(err)) throw err
    const conflictedFiles = await listUnmergedPaths(port, options)
    if (conflictedFiles.length === 0) throw err
    return { status: 'conflicted', conflictedFiles }
  }
  return { status: (await resolveRef(port, 'HEAD', options)) === before ? 'up-to-date' : 'completed' }
}
