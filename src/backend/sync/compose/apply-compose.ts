/*
 * Checks a compose plan against freshly captured changes, builds its commits and moves refs, index
 * and files to them in one undoable step. Control runs one way through `applyCompose`: settle the
 * target, capture, compare with snapshot and plan, build and verify each branch, then let
 * `prepareWrite` work out the moves that `writeUndoably` carries out. The commits made on the way
 * hang on no ref, so a refusal or abort before that last step leaves the branches where they were.
 * What moves depends on the target: the checked out branch, a range with all that is built on it,
 * or a stack of new branches.
 */
import { lstat, readdir } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { CheckoutChange } from '#backend/repos/checkout/checkout-change.ts'
import { copyInto } from '#backend/repos/checkout/swap-files.ts'
import { bringTree } from '#backend/repos/checkout/tree-moves.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { currentBranchOf, findCheckoutOf, mergeBaseOf, resolveRef } from '../engine/git-port.ts'
import { captureWorkspace, type WorkspaceCapture } from '../engine/workspace-capture.ts'
import { buildPlanCommits, readTreeOfHunks, verifyComposed } from './build-commits.ts'
import {
  branchTip,
  captureComposeChanges,
  layersOf,
  readHead,
  type ComposeCapture,
  type ComposeSnapshot,
} from './capture.ts'
import type { CommitSigning } from './commits.ts'
import { ComposeError, ComposeInputError, ComposePreconditionError } from './compose-errors.ts'
import { createsFile, vacatedPath, type ComposeHunk } from './hunks.ts'
import type { ComposedBranch, ComposePlan, ComposeSource, ComposeTarget, StackPartition } from './plan.ts'
import { checkNewNames, listBranchNames, writeUndoably, type PreparedWrite, type RefChange } from './ref-changes.ts'
import { reparentDescendants } from './reparent.ts'
import { checkDrift, checkHead, checkNothingFollows, checkPartialApply, guardRewriteRange } from './safety.ts'
import { adoptInIndex, diffTrees, listTreeChanges, plainApply } from './trees.ts'

export interface ApplyComposeRequest {
  git: SyncGitPort
  source: ComposeSource
  target: ComposeTarget
  plan: ComposePlan
  /** The snapshot from which the plan was made. */
  snapshot: ComposeSnapshot
  signing: CommitSigning
  /** False for what was left out of the plan. */
  hunkFilter?: (hunk: ComposeHunk) => boolean
  /** Only these commits of the plan. What the others hold stays as it is. */
  applyCommitIds?: readonly string[]
  signal?: AbortSignal
}

export interface AppliedComposition {
  undoId: string
  /** New commits by the plan's ids. */
  commitShas: Record<string, string>
  /** The new branches, each with its commits. */
  partitions: StackPartition[]
  appliedCommitIds: string[]
  /**
   * Indices into the whole capture, so hunks that `hunkFilter` kept out of the plan are listed
   * here as well as those of commits that were not chosen.
   */
  unappliedHunkIndices: number[]
}

/**
 * A composed branch once its commits exist. `commitIds` in these partitions are shas and no longer
 * ids of the plan, which is why `writeStackBranches` can use the last one as a branch tip.
 */
interface BuiltGroup {
  branch: ComposedBranch
  tipSha: string
  partitions: StackPartition[]
}

/**
 * Turns a plan into history. The changes are captured anew and must be those that the plan was made from, and the new
 * commits must add up to them, before the first ref moves. Files are not touched, unless they are what is moved elsewhere.
 */
export async function applyCompose({
  git,
  source,
  target: wanted,
  plan,
  snapshot,
  signing,
  hunkFilter,
  applyCommitIds,
  signal,
}: ApplyComposeRequest): Promise<AppliedComposition> {
  const target = await resolveTarget(git, source, wanted)
  const isPartial = Boolean(hunkFilter || applyCommitIds)
  if (isPartial) await checkPartialApply(git, source, target)
  // A commit range that includes the working copy counts here, as does anything applied in part. A
  // plain branch or range has no layers, so applied as a whole it leaves this false.
  const changesFiles = isPartial || layersOf(source) !== undefined
  if (changesFiles) await checkNothingFollows(git, target)
  await guardRewriteRange(git, source, target)
  // Read before the capture, so that `checkHead` can later compare it with the workspace as it is
  // after building.
  const head = { headSha: await readHead(git), headBranch: await currentBranchOf(git) }
  const capture = await captureComposeChanges(git, source)
  // Has to come before the plan is looked at: the plan names hunks by index, and an index means
  // the same hunk only while the diff is the same.
  checkDrift(source, snapshot, capture.snapshot)
  // The filter narrows only what the plan has to cover. Building goes on with all captured hunks,
  // because the patch sequence is made from the full list.
  checkPlan(plan, hunkFilter ? capture.hunks.filter(hunkFilter) : capture.hunks)
  const branches = chooseCommits(plan, applyCommitIds)
  if (target.type === 'branch') {
    // The name of a branch that is about to be replaced is free again, so one of the new branches
    // may take it over.
    const replaced = replacedBranch(capture, target)
    const existing = (await listBranchNames(git)).filter((name) => name !== replaced)
    checkNewNames(branches.flatMap(namesOf), existing)
  }

  const commitShas = new Map<string, string>()
  const groups: BuiltGroup[] = []
  const { hunks, finalTreeSha } = capture
  const { baseSha } = capture.snapshot
  // Each branch is built from `baseSha`, so several branches stand side by side. Only the
  // partitions within one branch are stacked on one another.
  for (const branch of branches) {
    signal?.throwIfAborted()
    const built = await buildPlanCommits(git, { baseSha, commits: branch.commits, hunks, signing })
    const { headSha, shaMap } = built
    const own = new Set(branch.commits.flatMap(({ hunkIndices }) => hunkIndices))
    // With 5 captured hunks and commits holding {0,1} and {2,3,4}, `own` has 5 and the result must
    // equal the captured tree. If only {0,1} is applied, the tree to match is made from those two
    // hunks in a scratch index of its own.
    const isWhole = own.size === hunks.length
    const kept = hunks.filter(({ index }) => own.has(index))
    verifyComposed(built, isWhole ? finalTreeSha : await readTreeOfHunks(git, baseSha, kept, hunks))
    // One map serves all branches. Ids can't collide in it, since `checkPlan` has refused a plan
    // that uses an id twice.
    for (const [id, sha] of shaMap) commitShas.set(id, sha)
    const partitions = partitionsOf(branch).map((partition) => ({
      ...partition,
      commitIds: partition.commitIds.map((id) => shaMap.get(id)!),
    }))
    groups.push({ branch, tipSha: headSha, partitions })
  }

  // The last look at the signal. From here on the operation runs to its end, so an abort can't
  // stop it between noting the undo and moving refs.
  signal?.throwIfAborted()
  // Captured after building rather than before, so that the undo starts from the state that the
  // write really meets.
  const workspace = await captureWorkspace(git)
  const isAside = target.type === 'branch' && target.preserveOriginal
  // Building takes a while, and whoever works here goes on. Commits regrouped as a whole take along what was added to them.
  if (!isAside && (target.type !== 'rewrite-range' || changesFiles)) checkHead(head, workspace)
  const applied = new Set(branches.flatMap(({ commits }) => commits.flatMap(({ hunkIndices }) => hunkIndices)))
  const write = await prepareWrite(git, { capture, target, groups, workspace, applied })
  // Counts partitions, not groups: two groups with 2 and 1 partitions make "3 branches". The other
  // targets move one composed branch.
  const composedBranchCount = target.type === 'branch' ? groups.flatMap(({ partitions }) => partitions).length : 1
  // New branches beside the original change no files, so the workspace that is handed on for the
  // undo carries no backup of them.
  const restored = isAside ? { ...workspace, workdirClean: true, workdirBackupSha: undefined } : workspace
  const undoId = await writeUndoably(git, restored, {
    ...write,
    description: `compose: ${composedBranchCount} ${composedBranchCount === 1 ? 'branch' : 'branches'} from ${source.type}`,
  })
  return {
    undoId,
    commitShas: Object.fromEntries(commitShas),
    partitions: target.type === 'branch' ? groups.flatMap(({ partitions }) => partitions) : [],
    appliedCommitIds: [...commitShas.keys()],
    unappliedHunkIndices: hunks.flatMap(({ index }) => (applied.has(index) ? [] : [index])),
  }
}

/** `auto` means where the source is. */
export async function resolveTarget(
  git: SyncGitPort,
  source: ComposeSource,
  target: ComposeTarget,
): Promise<Exclude<ComposeTarget, { type: 'auto' }>> {
  if (target.type === 'head' && source.type !== 'workdir')
    throw new ComposePreconditionError('Only uncommitted changes can be composed onto the branch that is checked out.')
  if (target.type === 'rewrite-range' && source.type === 'workdir')
    throw new ComposePreconditionError('Uncommitted changes replace no commits.')
  // New branches can be made from any source, so this target needs no further look at where the
  // changes come from.
  if (target.type === 'branch') return target
  // For uncommitted changes `auto` and `head` come to the same. A detached HEAD is refused,
  // because `moveHeadToComposed` needs a branch name to move.
  if (source.type === 'workdir') {
    if ((await currentBranchOf(git)) !== null) return { type: 'head' }
    throw new ComposePreconditionError(
      'No branch is checked out here, so nothing could hold the commits. Make one first.',
    )
  }
  // Only committed sources get this far, and `head` was refused for them above, so what is
  // returned here is a range that the caller chose.
  if (target.type !== 'auto') return target
  if (source.type === 'commit-range')
    return { type: 'rewrite-range', branch: source.branch, rangeFrom: source.from, rangeTo: source.to }
  // A branch source names no range. It becomes everything from the first commit after the merge
  // base up to the tip, both included.
  const { name: branch, mergeTarget } = source
  return {
    type: 'rewrite-range',
    branch,
    rangeFrom: await findFirstCommit(git, branch, mergeTarget),
    rangeTo: await branchTip(git, branch),
  }
}

/** The branch's first commit since it left its target. */
export async function findFirstCommit(git: SyncGitPort, branch: string, mergeTarget: string): Promise<string> {
  const tip = await branchTip(git, branch)
  const base = await mergeBaseOf(git, mergeTarget, tip)
  // Oldest first, so for commits C1, C2, C3 since the merge base the first line is C1. An empty
  // list gives an empty string, which ends in the same error as having no merge base.
  const listed = base && (await git.exec(['rev-list', '--reverse', `${base}..${tip}`, '--']))
  const first = listed && listed.split('\n', 1)[0]
  if (first) return first
  throw new ComposePreconditionError(
    `Cannot recompose branch '${branch}': no commits between merge-base and branch tip.`,
  )
}

/** A plan may come from outside. Each hunk is in one commit, and each commit of a stack in one of its branches. */
function checkPlan({ branches }: ComposePlan, hunks: readonly ComposeHunk[]): void {
  const commits = branches.flatMap((branch) => branch.commits)
  const planned = commits.flatMap(({ hunkIndices }) => hunkIndices)
  // The length and the set catch different mistakes. For hunks 0, 1, 2 a plan of 0, 1, 2, 2 has
  // the right set but the wrong length, while 0, 1, 1 has the right length but lacks 2. The
  // partitions of a branch must also list its commits in the same order, since tips are taken by
  // position.
  const isWhole =
    planned.length === hunks.length &&
    new Set(planned).symmetricDifference(new Set(hunks.map(({ index }) => index))).size === 0 &&
    new Set(commits.map(({ id }) => id)).size === commits.length &&
    branches.every((branch) =>
      isDeepStrictEqual(
        partitionsOf(branch).flatMap(({ commitIds }) => commitIds),
        branch.commits.map(({ id }) => id),
      ),
    )
  if (!isWhole) throw new ComposeInputError('The plan does not fit the changes. Compose again.')
}

/**
 * Keeps the chosen commits in the plan's order, whatever order the ids come in. Partitions and
 * branches left empty are dropped, as they would have no commit to point at. Ids that the plan
 * doesn't know are passed over, and it is an error only if nothing at all is left.
 */
function chooseCommits({ branches }: ComposePlan, chosen: readonly string[] | undefined): ComposedBranch[] {
  if (!chosen) return branches
  const ids = new Set(chosen)
  const kept = branches.map((branch) => ({
    ...branch,
    commits: branch.commits.filter(({ id }) => ids.has(id)),
    partitions: branch.partitions
      ?.map((partition) => ({ ...partition, commitIds: partition.commitIds.filter((id) => ids.has(id)) }))
      .filter(({ commitIds }) => commitIds.length > 0),
  }))
  const left = kept.filter(({ commits }) => commits.length > 0)
  if (left.length === 0) throw new ComposeError('NO_CHANGES', 'None of these commits is part of the plan')
  return left
}

/**
 * A branch without partitions, or with an empty list of them, is treated as a stack of one that
 * bears the branch's own name. Callers therefore needn't tell the two cases apart.
 */
const partitionsOf = ({ name: branchName, title, description, commits, partitions }: ComposedBranch) =>
  partitions?.length ? partitions : [{ branchName, title, description, commitIds: commits.map(({ id }) => id) }]

const namesOf = (branch: ComposedBranch) => partitionsOf(branch).map(({ branchName }) => branchName)

/**
 * Undefined also for uncommitted changes, whose capture has no `branchName`. Then no name is taken
 * off the list of existing ones.
 */
const replacedBranch = ({ branchName }: ComposeCapture, { preserveOriginal }: { preserveOriginal: boolean }) =>
  preserveOriginal ? undefined : branchName

interface WriteParts {
  capture: ComposeCapture
  target: Exclude<ComposeTarget, { type: 'auto' }>
  groups: readonly BuiltGroup[]
  workspace: WorkspaceCapture
  applied: ReadonlySet<number>
}

/** How refs and files are to move. Nothing does before `writeUndoably` has noted it. */
type ComposedWrite = Omit<PreparedWrite, 'description'>

/**
 * The stack goes first because it alone can take several groups. The other targets move one ref to
 * one tip, so they refuse more than one group.
 */
async function prepareWrite(git: SyncGitPort, parts: WriteParts): Promise<ComposedWrite> {
  const { target, groups, workspace } = parts
  if (target.type === 'branch') return writeStackBranches(git, parts, target)
  const [group, ...others] = groups
  if (!group || others.length > 0)
    throw new ComposePreconditionError('Several branches can only be composed into new ones.')
  return target.type === 'head'
    ? moveHeadToComposed(git, workspace, group.tipSha)
    : rewriteRangeInPlace(git, workspace, target, group.tipSha)
}

/**
 * `headBranch` can't be null here: `resolveTarget` gives `head` only when a branch is checked out,
 * and `checkHead` has compared the workspace again since.
 */
function moveHeadToComposed(
  git: SyncGitPort,
  { headSha, headBranch }: WorkspaceCapture,
  newHeadSha: string,
): ComposedWrite {
  return {
    changes: [{ kind: 'branch', name: headBranch!, previousSha: headSha, newSha: newHeadSha }],
    checkout: { prepare: adoptInIndex(git, headSha, newHeadSha) },
  }
}

/** Takes along what is built on the range. */
async function rewriteRangeInPlace(
  git: SyncGitPort,
  workspace: WorkspaceCapture,
  { branch, rangeTo }: { branch: string; rangeTo: string },
  newHeadSha: string,
): Promise<ComposedWrite> {
  const { headSha, headBranch } = workspace
  const changes = await reparentDescendants(git, await resolveRef(git, rangeTo), newHeadSha)
  // The branch has to be among those that move. Otherwise the range would be rewritten elsewhere
  // while the branch that was asked for kept its old commits.
  if (!changes.some(({ kind, name }) => kind === 'branch' && name === branch))
    throw new ComposePreconditionError(`'${branch}' does not have the commits that are to be replaced.`)
  // The branch checked out here may be another one that is built on the range. If it moves too,
  // the index has to follow it. With a detached HEAD, or a branch that stays put, moving refs is
  // enough.
  const ofHead = changes.find(({ kind, name }) => kind === 'branch' && name === headBranch)
  if (!ofHead) return { changes }
  // The refs were read after the workspace was captured. HEAD must still be the commit that this
  // move starts from, or the index would be adapted from the wrong tree.
  checkHead(workspace, { headBranch, headSha: ofHead.previousSha! })
  return { changes, checkout: { prepare: adoptInIndex(git, headSha, ofHead.newSha!) } }
}

async function writeStackBranches(
  git: SyncGitPort,
  { capture, groups, workspace, applied }: WriteParts,
  target: { preserveOriginal: boolean },
): Promise<ComposedWrite> {
  const partitions = groups.flatMap((group) => group.partitions)
  // Commits of one group form a chain, so the tip of a partition is its last commit. With commits
  // a, b, c and partitions [a, b] and [c], the first branch points at b and the second at c, which
  // has a and b beneath it.
  const created = partitions.map(({ branchName: name, commitIds }): RefChange => ({
    kind: 'branch',
    name,
    newSha: commitIds.at(-1)!,
  }))
  if (target.preserveOriginal) return { changes: created }

  const { branchName: originalBranchName, hunks, snapshot } = capture
  // Without a branch the changes came from the working copy. No ref is replaced then; instead the
  // composed changes leave the files, as they now live in the new branches.
  if (originalBranchName === undefined)
    return { changes: created, checkout: { prepare: await prepareRemoval(git, capture, applied) } }
  const { headBranch, headSha } = workspace
  const { branchSha: originalBranchSha } = snapshot
  // Replacing must lose nothing. That fails when only 4 of 5 hunks are applied, and when the range
  // ended below the tip or the branch has moved since the capture, because later commits would
  // then drop out of the branch.
  if (applied.size < hunks.length || originalBranchSha !== (await branchTip(git, originalBranchName)))
    throw new ComposePreconditionError(
      `'${originalBranchName}' has more than what is composed, so it can't be replaced. Keep the original.`,
    )
  const isCheckedOut = headBranch === originalBranchName
  if (!isCheckedOut && (await findCheckoutOf(git, originalBranchName)) !== undefined)
    throw new ComposePreconditionError(`'${originalBranchName}' is checked out in another worktree. Keep the original.`)
  // A partition may bear the name of the branch it replaces. Its entry is then left out of the
  // created ones and merged into the change of the old ref, so that no name appears twice.
  const successor = created.find(({ name }) => name === originalBranchName)
  const last = created.at(-1)!
  // The last of a single stack has all that the files have.
  const movesFiles = groups.length > 1
  const changes: RefChange[] = [
    ...created.filter((change) => change !== successor),
    { kind: 'branch', name: originalBranchName, previousSha: originalBranchSha, newSha: successor?.newSha },
  ]
  if (!isCheckedOut) return { changes }
  // With groups {0,1} and {2} the last tip has only hunk 2, so the files have to change as well.
  // With a single group only the index needs to adapt.
  const prepare = movesFiles ? bringTree(headSha, last.newSha!) : adoptInIndex(git, headSha, last.newSha!)
  return { changes, checkout: { prepare, branch: last.name } }
}

/** Takes what was composed, and nothing else, out of files and index. Refused before anything is written if it can't be. */
async function prepareRemoval(
  git: SyncGitPort,
  { hunks, finalTreeSha, snapshot: { baseSha } }: ComposeCapture,
  applied: ReadonlySet<number>,
): Promise<CheckoutChange['prepare']> {
  const taken = hunks.filter(({ index }) => applied.has(index))
  const composedTree = taken.length === hunks.length ? finalTreeSha : await readTreeOfHunks(git, baseSha, taken, hunks)
  // Each character stands for one byte, so the patch reaches git with the bytes it was read with,
  // whatever encoding the files have.
  const stdin = Buffer.from(await diffTrees(git, baseSha, composedTree), 'latin1')
  const changes = await listTreeChanges(git, baseSha, composedTree)
  // Reads records of a colon, details, NUL, path, NUL. Being sticky, each match has to start where
  // the last one ended, so a colon inside a path can't be taken for the start of a record.
  const paths = [...changes.matchAll(/:[^\0]*\0([^\0]+)\0/gy)].map(([, path]) => path!)
  const root = (await git.exec(['rev-parse', '--show-toplevel'])).trim()
  return async (draft) => {
    const files = paths.map((path) => ({ path, facts: copyInto(draft.folder, root, path) }))
    // A patch that doesn't apply becomes false instead of an error, so that it shares one message
    // with the folder check.
    const fits = await draft.stage([...plainApply, 'apply', '--reverse', '--whitespace=nowarn', '-'], { stdin }).then(
      () => true,
      () => false,
    )
    if (!fits || (await hasFolderInTheWay(git, taken)))
      throw new ComposePreconditionError(
        "Some files have further changes in the same places, so what is composed can't be taken out of them. Keep the original.",
      )
    // The reverse of adopting a commit: the index goes from the composed tree back to the base,
    // which takes the composed changes out of it.
    await adoptInIndex(git, composedTree, baseSha)(draft)
    return files
  }
}

/** Whether a file would have to come back where a folder with other files is by now, which git's own check overlooks. */
async function hasFolderInTheWay(git: SyncGitPort, taken: readonly ComposeHunk[]): Promise<boolean> {
  const root = (await git.exec(['rev-parse', '--show-toplevel'])).trim()
  // Files that the composed hunks created go away with them. If file `a` had become folder `a`
  // with `a/b.ts`, that folder is no obstacle, but a further `a/c.ts` in it is.
  const created = new Set(taken.filter(createsFile).map(({ fileName }) => fileName))
  for (const path of new Set(taken.flatMap((hunk) => vacatedPath(hunk) ?? []))) {
    // A path that can't be read counts as free. A symbolic link to a folder isn't a folder to
    // `lstat`, so it is passed over.
    const found = await lstat(join(root, path)).catch(() => undefined)
    if (!found?.isDirectory()) continue
    const inside = await readdir(join(root, path), { recursive: true, withFileTypes: true })
    // Only entries that aren't folders count, so a tree of empty folders doesn't block the
    // removal.
    const files = inside.filter((entry) => !entry.isDirectory()).map((entry) => join(entry.parentPath, entry.name))
    // Hunks name files with forward slashes. On Windows `src\a\b.ts` has to become `src/a/b.ts`
    // before it can be found in the set.
    if (files.some((file) => !created.has(relative(root, file).replaceAll(sep, '/')))) return true
  }
  return false
}
