/*
 * Runs the planning of a composition from request to finished plan, leaving the applying to
 * others. Checks on the target and the names come first, then the changes are captured and
 * filtered, and the hunks that remain go through the model steps. One session is handed from step
 * to step, so each step must receive the session that the one before returned. Usage and timings
 * are gathered along the way and returned with the plan and the snapshot it was made from.
 */
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import type { ModelUsage } from '../ai/model-session.ts'
import { resolveTarget } from './apply-compose.ts'
import { captureComposeChanges, layersOf, type ComposeSnapshot } from './capture.ts'
import { ComposeError } from './compose-errors.ts'
import type { Conventions } from './conventions.ts'
import type { ComposeHunk } from './hunks.ts'
import { analyze, type ChangeContext } from './model/analyze.ts'
import { group, type ComposeStrategy } from './model/group.ts'
import type { GroupingMode, RepairRecord } from './model/missing-hunks.ts'
import { order } from './model/order.ts'
import { partition } from './model/partition.ts'
import { addUsage, type ComposeSession, type StepOptions, type StepOutcome } from './model/run-step.ts'
import type { ComposedBranch, ComposePlan, ComposeSource, ComposeTarget } from './plan.ts'
import { checkNewNames, listBranchNames } from './ref-changes.ts'
import { checkNothingFollows, checkPartialApply, guardRewriteRange } from './safety.ts'

/** `quick` only groups the changes; `full` analyses them first, and then orders the commits and builds stacks. */
export const composeDepths = ['quick', 'full'] as const
export type ComposeDepth = (typeof composeDepths)[number]

/**
 * The session is left out because planCompose creates and passes it on itself. The rest is spread
 * whole into each step, so the names of these fields must match what the steps expect.
 */
export interface ComposeRequest
  extends Omit<StepOptions, 'session'>, Pick<ChangeContext, 'issueUrl' | 'pullRequestUrl' | 'authoring'> {
  git: SyncGitPort
  source: ComposeSource
  target: ComposeTarget
  /** For a result that goes to one new branch, or to a stack that ends with it. Without it the model makes up branches. */
  newBranchName?: string
  depth: ComposeDepth
  /** False leaves a hunk out: it stays as it is, and the model doesn't see it. */
  hunkFilter?: (hunk: ComposeHunk) => boolean
  conventions: Conventions
  strategy: ComposeStrategy
}

export interface PlannedComposition {
  plan: ComposePlan
  snapshot: ComposeSnapshot
  /** The file of each hunk. */
  fileNames: ReadonlyMap<number, string>
  usage: ModelUsage
  phases: { name: string; attempts: number; durationMs: number }[]
  repairs: RepairRecord[]
  hunksFilteredCount: number
  /** How many hunks were withheld from the model. */
  hunksRedactedCount: number
  /** Shown to the model as metadata alone, to fit its budget. */
  hunksCondensedCount: number
  diffStats: { files: number; additions: number; deletions: number }
}

/** Asks the model how to regroup the changes. Nothing in the repository changes. */
export async function planCompose(request: ComposeRequest): Promise<PlannedComposition> {
  const { git, source, depth, conventions, strategy, newBranchName, hunkFilter } = request
  // What can't be applied is refused before the model sees any code.
  const target = await resolveTarget(git, source, request.target)
  // With a filter only part of the changes is composed, which not every source and target can
  // take.
  if (hunkFilter) await checkPartialApply(git, source, target)
  if (hunkFilter || layersOf(source)) await checkNothingFollows(git, target)
  await guardRewriteRange(git, source, target)
  const existingBranchNames = await listBranchNames(git)
  // A given name is checked here, before capturing and any model call, so a bad one costs nothing.
  if (target.type === 'branch' && newBranchName !== undefined) checkNewNames([newBranchName], existingBranchNames)
  const capture = await captureComposeChanges(git, source)
  const { snapshot, commits, branchName, baseBranch } = capture
  // The kept hunks are not renumbered: if hunk 1 of 0, 1 and 2 is filtered out, the indices are 0
  // and 2. Look hunks up by index, not by their position in this list.
  const hunks = hunkFilter ? capture.hunks.filter(hunkFilter) : capture.hunks
  if (hunks.length === 0) throw new ComposeError('NO_CHANGES', 'There is nothing to compose: no change was found')

  const usage: ModelUsage = {}
  const phases: PlannedComposition['phases'] = []
  // Hands the outcome through unchanged, so it can wrap a call in place. A model step that isn't
  // wrapped is missing from the usage and the phases.
  const note = <Outcome extends StepOutcome<unknown>>(name: string, outcome: Outcome): Outcome => {
    addUsage(usage, outcome.usage)
    phases.push({ name, attempts: outcome.attempts, durationMs: outcome.durationMs })
    return outcome
  }
  const context = {
    hunks,
    branchName,
    baseBranch,
    commitMessages: commits.map(({ message }) => message),
    commitOrder: commits.map(({ sha }) => sha),
    existingBranchNames,
  }
  // Stays undefined for quick, where grouping is the first step and has no conversation to
  // continue.
  let session: ComposeSession | undefined
  let hunksCondensedCount = 0
  if (depth === 'full') {
    const analysed = note('analyze', await analyze({ ...request, ...context }))
    session = analysed.session
    hunksCondensedCount = analysed.hunksCondensedCount
  }
  // The model divides the work into branches only when new branches are wanted and no name was
  // given. A target of head, or a given name, asks for commits alone.
  const mode: GroupingMode = target.type === 'branch' && newBranchName === undefined ? 'branches' : 'commits'
  const conventionsFragment = conventions.promptFragment
  const grouped = note('group', await group({ ...request, ...context, session, mode, conventionsFragment }))
  hunksCondensedCount += grouped.hunksCondensedCount
  const { repairs } = grouped.result
  let branches = grouped.result.branches.map((branch) => ({ ...branch, name: newBranchName ?? branch.name }))

  if (depth === 'full') {
    session = grouped.session
    // With one commit in each branch there is no order to ask for.
    if (branches.some((branch) => branch.commits.length > 1)) {
      const ordered = note('order', await order({ ...request, session, branches, hunks }))
      session = ordered.session
      branches = branches.map((branch) => {
        // Relies on the order step naming every branch and each of its commits exactly once. A
        // commit id left out there would drop the commit, and its hunks, from the plan.
        const { orderedCommitIds } = ordered.result.branches.find(({ branchId }) => branchId === branch.id)!
        const byId = new Map(branch.commits.map((commit) => [commit.id, commit]))
        return { ...branch, commits: orderedCommitIds.map((id) => byId.get(id)!) }
      })
    }
    if (target.type === 'branch') {
      const stacked: ComposedBranch[] = []
      // Grows with the parts of each stack, so a later stack is told the names that an earlier one
      // used.
      const taken = [...existingBranchNames, ...branches.map(({ name }) => name)]
      for (const branch of branches) {
        const { id: branchId, name, commits: ordered } = branch
        // A single commit can't be split, so the model isn't asked.
        if (ordered.length < 2) {
          stacked.push(branch)
          continue
        }
        // The type is written out because the session passed in is reassigned from this outcome in
        // the loop, and inference would go in a circle. The branch's own name is taken off the
        // list of existing names, since the top of the stack is to bear it. For b, with main, a
        // and b taken and a split into a-1 and a, the list is main, a, a-1, a.
        const outcome: Awaited<ReturnType<typeof partition>> = await partition({
          ...request,
          session,
          branchId,
          commits: ordered,
          sourceBranchName: name,
          topBranchName: name,
          baseBranch,
          conventions,
          splitting: strategy.splitting,
          existingBranchNames: taken.filter((other) => other !== name),
        })
        session = note('partition', outcome).session
        const { partitions } = outcome.result
        taken.push(...partitions.map(({ branchName: part }) => part))
        // One part is the same as the whole branch, so it is left without partitions and keeps its
        // own name.
        stacked.push(partitions.length > 1 ? { ...branch, partitions } : branch)
      }
      branches = stacked
    }
  }
  // Apart from the filtered count, the figures cover only the hunks that passed the filter. Files
  // are counted once however many hunks they have: three hunks in two files give 2.
  return {
    plan: { branches },
    snapshot,
    fileNames: new Map(hunks.map(({ index, fileName }) => [index, fileName])),
    usage,
    phases,
    repairs,
    hunksFilteredCount: capture.hunks.length - hunks.length,
    hunksRedactedCount: hunks.filter(request.redactHunkContent).length,
    hunksCondensedCount,
    diffStats: {
      files: new Set(hunks.map(({ fileName }) => fileName)).size,
      additions: hunks.reduce((sum, { additions }) => sum + additions, 0),
      deletions: hunks.reduce((sum, { deletions }) => sum + deletions, 0),
    },
  }
}
