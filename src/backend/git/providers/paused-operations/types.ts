import type { PausedOperationType } from '#common/git/status.ts'
import type { GitRunOptions } from '#backend/git/process/run-options.ts'

/** The step of a rebase in whose midst git ended. It would go on after it, and leave its commit out. */
export interface CutOffStep {
  step: string
  sha: string
}

export interface GitPausedOperationStatus {
  type: PausedOperationType
  repoPath: string
  /**
   * What is brought in. For a rebase, the full ref of the branch that is rebased (its old tip when the head was
   * detached), and that tip. Otherwise a branch's name where git recorded one, else the commit.
   */
  incoming: { name: string; sha?: string }
  /** Where a series of picks, reverts or patches began, and an abort leads back to. */
  start?: string
  /** The commit that a rebase builds on. */
  onto?: string
  /** The last commit of a rebase that has stopped to have it edited, as it was then. */
  toEdit?: string
  /** A rebase has stopped for edits before, and gone on with what came of them. */
  wasEdited?: boolean
  cutOff?: CutOffStep
  /** A rebase is still to run commands of the person's. */
  hasCommands?: boolean
  /** The local changes that a rebase has put aside. */
  autostash?: string
  /** The commit that was being applied. */
  commit?: { sha: string; message?: string }
  steps?: { current: number; total: number }
}

export type PausedMarker = 'cherry-pick' | 'merge' | 'revert' | 'rebase-apply' | 'rebase-merge' | 'sequencer'

export interface ContinueOptions {
  skip?: boolean
  /** A command that writes the commit message in place of an editor. */
  messageEditor?: string
  editorEnv?: NodeJS.ProcessEnv
  /** For the commits that it makes, such as who is asked for a signing key's passphrase. */
  env?: NodeJS.ProcessEnv
  onSpawn?: GitRunOptions['onSpawn']
  /** Commits first, also when nothing is left to commit. */
  allowEmpty?: boolean
}

export interface PausedOperationsGitSubProvider {
  hasPausedOperation(repoPath: string, signal?: AbortSignal): Promise<boolean>
  getPausedOperationStatus(
    repoPath: string,
    options?: { force?: boolean },
    signal?: AbortSignal,
  ): Promise<GitPausedOperationStatus | undefined>
  /** `quit` forgets the operation and leaves the working tree as it is. */
  abortPausedOperation(repoPath: string, options?: { quit?: boolean }): Promise<void>
  continuePausedOperation(repoPath: string, options?: ContinueOptions): Promise<void>
  getCommitMessage(repoPath: string, sha: string, signal?: AbortSignal): Promise<string | undefined>
}
