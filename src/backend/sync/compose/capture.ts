/*
 * Reads the changes of a branch, a commit range or the working copy into hunks, together with the
 * tree they lead to and hashes that identify them. Each source is reduced to a base commit and a
 * final tree, and a single diff between the two gives the hunks. For the working copy that tree is
 * put together in a scratch index, layer by layer on top of HEAD. `applyCompose` runs the same
 * capture again and compares the snapshots, so equal input has to give equal hashes.
 */
import { hash } from 'node:crypto'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { latinNames, listUntrackedFiles } from '#backend/repos/facade/workdir-backup.ts'
import { currentBranchOf, listUnmergedPaths, mergeBaseOf, readRef, resolveRef } from '../engine/git-port.ts'
import { shortSha } from '../engine/sync-error.ts'
import { fullRefOf } from '../engine/undo-manifests.ts'
import { commitRecordFormat, parseCommitRecords, readCommitLog, type CommitRecord } from './commits.ts'
import { ComposeError, ComposePreconditionError } from './compose-errors.ts'
import { attributeHunks } from './hunk-authors.ts'
import { parseDiffHunks, type ComposeHunk } from './hunks.ts'
import type { ComposeSource, WorkdirLayers } from './plan.ts'
import { diffTrees, listTreeChanges, withScratchIndex } from './trees.ts'

/** What a plan is made from. By it a later apply proves that nothing changed since the model looked. */
export interface ComposeSnapshot {
  headSha: string
  /** The branch of a working copy; null when detached. */
  headBranch?: string | null
  /** The tip of the source's branch. */
  branchSha?: string
  /** The commit that the diff starts from. */
  baseSha: string
  /**
   * Covers the whole diff from `baseSha` to the final tree, and so the hunks and their order too.
   */
  diffHash: string
  /** The hash of each layer of the working copy that was captured. */
  sourceHashes?: Partial<Record<'staged' | 'unstaged' | 'untracked', string>>
}

export interface ComposeCapture {
  hunks: ComposeHunk[]
  snapshot: ComposeSnapshot
  /** What the new commits have to add up to. */
  finalTreeSha: string
  /** The commits that are replaced, oldest first. */
  commits: CommitRecord[]
  /**
   * Unset for uncommitted changes. `writeStackBranches` goes by this to decide between replacing a
   * branch and clearing the files.
   */
  branchName?: string
  baseBranch?: string
  untrackedIncluded: boolean
}

/**
 * Expects text in which each character is one byte, as git's output is when read as latin1.
 * Characters beyond that range would be cut to their low byte.
 */
export const digest = (bytes: string): string => hash('sha256', Buffer.from(bytes, 'latin1'))

/**
 * Turns an absent branch into an error for the user, so callers can count on a sha.
 */
export const branchTip = (git: SyncGitPort, branch: string): Promise<string> =>
  readRef(git, fullRefOf({ kind: 'branch', name: branch })).then((sha) => {
    if (sha === null) throw new ComposePreconditionError(`There is no branch '${branch}'.`)
    return sha
  })

/**
 * Undefined means that the working copy plays no part, which `applyCompose` also uses to tell
 * whether files are concerned.
 */
export const layersOf = (source: ComposeSource): WorkdirLayers | undefined => {
  if (source.type === 'branch' || (source.type === 'commit-range' && !source.includeWorkdir)) return undefined
  // The caller's choices come last and win over the defaults: `{ includeUntracked: false }` still
  // takes staged and unstaged changes.
  if (source.type === 'commit-range')
    return { includeStaged: true, includeUnstaged: true, includeUntracked: true, ...source.includeWorkdir }
  // `stagedOnly` rules out untracked files too, whatever `noUntracked` says.
  return {
    includeStaged: true,
    includeUnstaged: !source.stagedOnly,
    includeUntracked: !source.stagedOnly && !source.noUntracked,
  }
}

/** Reads the changes of a source. Refs, index and files stay as they are. */
export async function captureComposeChanges(git: SyncGitPort, source: ComposeSource): Promise<ComposeCapture> {
  if (source.type === 'branch') {
    const { name, mergeTarget } = source
    const branchSha = await branchTip(git, name)
    const base = await mergeBaseOf(git, mergeTarget, branchSha)
    if (!base) throw new ComposePreconditionError(`'${name}' and '${mergeTarget}' have no commit in common.`)
    return { ...(await collectRange(git, base, branchSha)), branchName: name, baseBranch: mergeTarget }
  }
  // Branches have returned by now, so undefined can only mean a range without the working copy.
  // That is why the last part may rely on `layers` being set.
  const layers = layersOf(source)
  if (source.type === 'commit-range') {
    const { branch, from, to } = source
    const collected = layers
      ? await collectRangeWithWorkdir(git, branch, from, to, layers)
      : await collectRange(git, await parentOf(git, from), await resolveRef(git, to))
    // `collect` reports no untracked files, so the real answer has to be put over it here.
    return { ...collected, branchName: branch, untrackedIncluded: layers?.includeUntracked ?? false }
  }
  // Uncommitted changes are diffed against HEAD, which is base and head at once. There are no
  // commits to attribute them to, so these hunks get no authors.
  const headSha = await readHead(git)
  const { finalTreeSha, sourceHashes } = await buildWorkdirTree(git, headSha, layers!)
  const diff = await diffTrees(git, headSha, finalTreeSha)
  return {
    hunks: parseDiffHunks(diff),
    snapshot: {
      headSha,
      headBranch: await currentBranchOf(git),
      baseSha: headSha,
      diffHash: digest(diff),
      sourceHashes,
    },
    finalTreeSha,
    commits: [],
    untrackedIncluded: layers!.includeUntracked,
  }
}

/**
 * HEAD resolves to nothing on a branch without commits, and then there is no base to diff from.
 */
export async function readHead(git: SyncGitPort): Promise<string> {
  const sha = await readRef(git, 'HEAD')
  if (sha === null) throw new ComposePreconditionError('This branch has no commit yet. Make the first one with git.')
  return sha
}

/** The commit before the first of a range. */
export async function parentOf(git: SyncGitPort, from: string): Promise<string> {
  const first = await resolveRef(git, from)
  // The range includes `from`, so its base is the first parent: from C3 the base is C2, and
  // C2..tip begins with C3.
  const parent = await readRef(git, `${first}^`)
  if (parent !== null) return parent
  throw new ComposePreconditionError(
    `Cannot rewrite commit ${shortSha(first)} — it has no parent (root commit). Rewriting the root commit is not currently supported.`,
  )
}

export async function collectRange(git: SyncGitPort, baseSha: string, toSha: string): Promise<ComposeCapture> {
  const commits = await readRange(git, baseSha, toSha)
  return collect(git, commits, toSha, { headSha: await readHead(git), baseSha, branchSha: toSha })
}

async function readRange(git: SyncGitPort, baseSha: string, toSha: string): Promise<CommitRecord[]> {
  const [base, to] = [shortSha(baseSha), shortSha(toSha)]
  // Git would also list commits for a base that lies off to the side, but the diff from there
  // would undo changes that were never part of the range.
  if (!(await git.mergeBaseIsAncestor(baseSha, toSha)))
    throw new ComposePreconditionError(`Cannot collect range ${base}..${to}: '${base}' is not an ancestor of '${to}'.`)
  const log = await readCommitLog(git, { format: commitRecordFormat, range: `${baseSha}..${toSha}`, reverse: true })
  const commits = parseCommitRecords(log)
  // Happens when base and end are the same commit.
  if (commits.length === 0) throw new ComposeError('NO_CHANGES', `No commits in range '${base}..${to}'`)
  return commits
}

async function collect(
  git: SyncGitPort,
  commits: CommitRecord[],
  final: string,
  snapshot: Omit<ComposeSnapshot, 'diffHash'>,
): Promise<ComposeCapture> {
  // `final` may be a commit or a tree. The suffix leads from a commit to its tree and leaves a
  // tree as it is, so both kinds of range can share this.
  const finalTreeSha = (await git.exec(['rev-parse', '--verify', `${final}^{tree}`])).trim()
  // One diff spans the whole range, so a line that one commit added and a later one removed
  // doesn't show up at all.
  const diff = await diffTrees(git, snapshot.baseSha, finalTreeSha)
  return {
    hunks: await attributeHunks(git, parseDiffHunks(diff), commits),
    snapshot: { ...snapshot, diffHash: digest(diff) },
    finalTreeSha,
    commits,
    untrackedIncluded: false,
  }
}

async function collectRangeWithWorkdir(
  git: SyncGitPort,
  branch: string,
  from: string,
  to: string,
  layers: WorkdirLayers,
): Promise<ComposeCapture> {
  const [tip, toSha, headSha] = [await branchTip(git, branch), await resolveRef(git, to), await readHead(git)]
  const refuse = (message: string) => new ComposePreconditionError(message)
  // The files on disk stand on HEAD. Unless branch tip, end of the range and HEAD are one commit,
  // commits and working copy wouldn't join into one line of changes.
  if (toSha !== tip)
    throw refuse(
      `commit-range with includeWorkdir requires 'to' to equal branch tip. Branch '${branch}' tip is ${tip}; got 'to'=${toSha}.`,
    )
  if (headSha !== toSha)
    throw refuse(`commit-range with includeWorkdir requires HEAD to equal 'to'. HEAD=${headSha}, 'to'=${toSha}.`)
  if ((await currentBranchOf(git)) === null)
    throw refuse(
      'commit-range with includeWorkdir requires HEAD to be on a branch (non-detached). Check out the branch holding the range before composing.',
    )
  const { finalTreeSha, sourceHashes } = await buildWorkdirTree(git, headSha, layers)
  // The final tree is built on HEAD, but the diff starts before the range. For commits C3 and C4
  // plus local edits it runs from C2 to the edited files, so the hunks hold both.
  const baseSha = await parentOf(git, from)
  const commits = await readRange(git, baseSha, toSha)
  return collect(git, commits, finalTreeSha, { headSha, branchSha: toSha, baseSha, sourceHashes })
}

/** The tree that HEAD has with the chosen layers of the working copy on top. */
export async function buildWorkdirTree(
  git: SyncGitPort,
  headSha: string,
  { includeStaged, includeUnstaged, includeUntracked }: WorkdirLayers,
): Promise<{ finalTreeSha: string; sourceHashes: NonNullable<ComposeSnapshot['sourceHashes']> }> {
  // Git can't write a tree from an index with conflicts, so this is checked before any layer is
  // built. The message names at most five paths.
  const unmerged = await listUnmergedPaths(git)
  if (unmerged.length > 0)
    throw new ComposePreconditionError(`Resolve the conflicts first: ${unmerged.slice(0, 5).join(', ')}.`)
  if (includeUnstaged && !includeStaged && (await git.exec(['diff', '--cached', '--name-only', '-z'])) !== '')
    throw new ComposePreconditionError(
      'Cannot exclude staged changes while composing unstaged changes: unstaged changes are diffed against the index, so the excluded staged layer cannot be replayed over the composed result. Include the staged layer, or commit/stash it before composing.',
    )

  // The staged layer is written with no step before it, so the scratch index must already hold
  // what is staged. With only untracked files wanted it starts from HEAD instead, which keeps
  // staged changes out.
  const start = includeStaged || includeUnstaged ? undefined : headSha
  return withScratchIndex(git, 'compose-workdir', start, async (index) => {
    const sourceHashes: NonNullable<ComposeSnapshot['sourceHashes']> = {}
    let finalTreeSha = headSha
    const addLayer = async (name: keyof typeof sourceHashes) => {
      const tree = await index.writeTree()
      // Each hash covers only what its layer adds to the one before, so a drift can be pinned to a
      // layer. An unchanged tree hashes as empty text without asking git.
      sourceHashes[name] = digest(tree === finalTreeSha ? '' : await listTreeChanges(git, finalTreeSha, tree))
      finalTreeSha = tree
    }
    if (includeStaged) await addLayer('staged')
    if (includeUnstaged) {
      // Takes changes and deletions of tracked files only. New files are left to the untracked
      // layer, which has to come after this one for the hashes to stay apart.
      await index.exec(['add', '--update'])
      await addLayer('unstaged')
    }
    if (includeUntracked) {
      const untracked = await listUntrackedFiles(git, { encoding: 'latin1' })
      // New paths are refused without `--add`. With `--remove` a file that vanished after it was
      // listed doesn't make the whole call fail. Names end in NUL, so line breaks in them do no
      // harm.
      await index.exec(['update-index', '--add', '--remove', '-z', '--stdin'], {
        stdin: latinNames(untracked),
      })
      await addLayer('untracked')
    }
    return { finalTreeSha, sourceHashes }
  })
}
