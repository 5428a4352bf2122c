/*
 * Divides the checked out branch into a stack of two, where the model decides which commits go to
 * which. `planSplit` reads the commits since the base, shows them to the model under short ids,
 * and turns its answer back into shas. `applySplit` takes that plan and only has to place
 * branches, because the commits exist already. The branch can move between the two calls, so the
 * plan carries the sha that it had.
 */
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { currentBranchOf, mergeBaseOf } from '../engine/git-port.ts'
import { captureWorkspace } from '../engine/workspace-capture.ts'
import { branchTip } from './capture.ts'
import { commitRecordFormat, parseCommitRecords, readCommitLog, type CommitRecord } from './commits.ts'
import { ComposePreconditionError } from './compose-errors.ts'
import type { Conventions } from './conventions.ts'
import { partition } from './model/partition.ts'
import type { StepOptions } from './model/run-step.ts'
import type { StackPartition } from './plan.ts'
import { checkNewNames, listBranchNames, writeUndoably, type RefChange } from './ref-changes.ts'
import { checkHead } from './safety.ts'

/**
 * Limits what the model is shown of each commit: of 23 files it gets the first 20 and ' …'.
 */
const shownFiles = 20

interface BranchCommits {
  commits: (CommitRecord & { filesChanged: string[] })[]
  branchSha: string
}

/** The branch's commits since it left its base, oldest first. */
export async function listBranchCommits(git: SyncGitPort, branch: string, baseBranch: string): Promise<BranchCommits> {
  const branchSha = await branchTip(git, branch)
  const base = await mergeBaseOf(git, baseBranch, branchSha)
  if (!base) throw new ComposePreconditionError(`'${branch}' and '${baseBranch}' have no commit in common.`)
  const log = await readCommitLog(git, { format: commitRecordFormat, range: `${base}..${branchSha}`, reverse: true })
  const commits = await Promise.all(
    parseCommitRecords(log).map(async (commit) => {
      // With `-z` the paths come unquoted and end in NUL, so odd characters in a name do no harm.
      // `-m --first-parent` makes a merge list what it changed against its first parent.
      const names = ['diff-tree', '-r', '-z', '--no-commit-id', '--name-only', '-m', '--first-parent', commit.sha]
      return { ...commit, filesChanged: (await git.exec(names)).split('\0').filter(Boolean) }
    }),
  )
  return { commits, branchSha }
}

export interface SplitRequest extends Omit<StepOptions, 'session'> {
  git: SyncGitPort
  branchName: string
  baseBranch: string
  conventions: Conventions
}

export interface PlannedSplit {
  originalBranchName: string
  originalBranchSha: string
  /** From the lower branch to the upper one, which has all that the files have. */
  partitions: StackPartition[]
}

/** Asks the model how to make a stack of two from the branch that is checked out: the new branch is below or above it. */
export async function planSplit(request: SplitRequest): Promise<PlannedSplit> {
  const { git, branchName, baseBranch, conventions, instructions = '' } = request
  const originalBranchName = await currentBranchOf(git)
  if (originalBranchName === null)
    throw new ComposePreconditionError('No branch is checked out here, so there is none to split.')
  const existingBranchNames = await listBranchNames(git)
  // Comes before the model is asked, so that a name which can't be used doesn't cost a request.
  checkNewNames([branchName], existingBranchNames)
  const { commits, branchSha: originalBranchSha } = await listBranchCommits(git, originalBranchName, baseBranch)
  if (commits.length < 2)
    throw new ComposePreconditionError(
      `'${originalBranchName}' has ${commits.length === 1 ? 'only one commit' : 'no commits'} since ${baseBranch}, so there is nothing to split.`,
    )

  const listed = commits.map(({ message, filesChanged }, at) => ({
    id: `commit-${at + 1}`,
    message,
    explanation: `Changes ${filesChanged.slice(0, shownFiles).join(', ')}${filesChanged.length > shownFiles ? ' …' : ''}`,
  }))
  const task = `Split the commits into exactly two sub-branches: one is named "${branchName}", the other keeps the name "${originalBranchName}". Either may come first.`
  // The original name is taken off the existing ones because one of the two parts has to bear it.
  const { result } = await partition({
    ...request,
    branchId: originalBranchName,
    commits: listed,
    sourceBranchName: originalBranchName,
    conventions,
    splitting: 'aggressive',
    instructions: `${task}${instructions && `\nWhat goes to "${branchName}": ${instructions}`}`,
    existingBranchNames: existingBranchNames.filter((name) => name !== originalBranchName),
    // Answers the faults of a proposal, and none when it will do. The names are compared as a set,
    // since either branch may be the lower one.
    judge(partitions) {
      const names = new Set(partitions.map((part) => part.branchName))
      return partitions.length === 2 && names.has(branchName) && names.has(originalBranchName) ? [] : [task]
    },
  })
  // Leads from `commit-1` back to the sha of the oldest commit, and so on. The `!` below relies on
  // the partitions holding no ids but those given out here.
  const shaOf = new Map(listed.map(({ id }, at) => [id, commits[at]!.sha]))
  const partitions = result.partitions.map((part) => ({
    ...part,
    commitIds: part.commitIds.map((id) => shaOf.get(id)!),
  }))
  return { originalBranchName, originalBranchSha, partitions }
}

/** Writes the two branches. The commits stay as they are, and so do the files. */
export async function applySplit(
  git: SyncGitPort,
  { originalBranchName, originalBranchSha, partitions }: PlannedSplit,
): Promise<string> {
  const changes = partitions.flatMap(({ branchName: name, commitIds }): RefChange[] => {
    // A branch of a stack ends at its last commit and has the lower ones in its history. Take A, B
    // and C: if the new branch gets A and the original B and C, the new one is made at A and the
    // original stays at C. The other way round, the original moves back to A and the new one is
    // made at C.
    const newSha = commitIds.at(-1)!
    if (name !== originalBranchName) return [{ kind: 'branch', name, newSha }]
    return newSha === originalBranchSha ? [] : [{ kind: 'branch', name, previousSha: originalBranchSha, newSha }]
  })
  const workspace = await captureWorkspace(git)
  const description = `split: ${partitions.length} branches from '${originalBranchName}'`
  const { branchName: top } = partitions.at(-1)!
  // With the original on top the checkout is left alone, so an undo has no files to bring back.
  // The manifest is therefore written without the backup and as if the checkout were clean.
  if (top === originalBranchName)
    return writeUndoably(
      git,
      { ...workspace, workdirBackupSha: undefined, workdirClean: true },
      { changes, description },
    )
  // Whoever works here went on while the model was asked.
  checkHead({ headSha: originalBranchSha, headBranch: originalBranchName }, workspace)
  // The original moves down while it is checked out, so HEAD has to go to the new upper branch in
  // the same step. `prepare` has no work, because the files stay as they are.
  return writeUndoably(git, workspace, {
    changes,
    description,
    checkout: { branch: top, prepare: async () => [] },
  })
}
