/*
 * Takes a stored undo manifest and puts the repository back as it records: created refs are
 * deleted, deleted ones recreated, moved ones returned. The tips of the created and moved refs are
 * read once, and that map feeds the safety check, the keeping of later work and the expected old
 * values of the ref moves. The check comes first, then later work is kept under refs, and only
 * then do refs, HEAD, index and files change. When the operation touched nothing that is checked
 * out, the refs move alone. Internal refs and the manifest go last, so an undo that throws before
 * that still has its manifest.
 */
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { CheckoutChange } from '#backend/repos/checkout/checkout-change.ts'
import { moveRefs, type RefMove } from '#backend/repos/checkout/ref-moves.ts'
import { lookAtFiles } from '#backend/repos/checkout/swap-files.ts'
import { throwUnlessDone } from '#backend/repos/checkout/tree-moves.ts'
import { GitCommandError, hasGitErrorCode } from '#backend/repos/errors/git-command-error.ts'
import { untrackedInTheWay } from '#backend/repos/errors/reason-mappings.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { createWorkdirBackup } from '#backend/repos/facade/workdir-backup.ts'
import { currentBranchOf, readRef, updateRefGuarded, type OpOptions } from './git-port.ts'
import { shortSha, syncRefusal } from './sync-error.ts'
import {
  fullRefOf,
  keepForcedAway,
  leftFilesRefOf,
  UndoManifestStore,
  type RefKind,
  type UndoManifest,
} from './undo-manifests.ts'
import { allowsNewCommits, type UndoOptions } from './undo-sync.ts'
import { isWorkdirClean } from './workspace-capture.ts'

export interface UndoSafetyIssue {
  type:
    | 'branch_already_gone'
    | 'branch_has_new_commits'
    | 'branch_already_at_original'
    | 'branch_checked_out'
    | 'deleted_branch_sha_unreachable'
    | 'workdir_has_changes'
  /**
   * The name of the ref, whatever its kind. For `workdir_has_changes` it is the branch that was
   * checked out before the operation, or empty when HEAD was detached.
   */
  branch: string
  message: string
}

interface NamedRef {
  kind: RefKind
  name: string
}

export interface UndoResult {
  /** Refs that the operation had created. */
  deletedRefs: NamedRef[]
  recreatedRefs: (NamedRef & { sha: string })[]
  restoredRefs: (NamedRef & { sha: string })[]
  cleanedInternalRefs: string[]
  restoredHead: boolean
  restoredWorkdir: boolean
  warnings: string[]
}

export interface ApplyUndoOptions extends UndoOptions {
  /** Works in the checkout that is to be restored. */
  git: SyncGitPort
  manifestId: string
  onProgress?: (text: string) => void
}

const describe = ({ kind, name }: NamedRef) => `${kind} '${name}'`
const capitalized = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)

/**
 * Undoes an operation by its manifest. Before anything changes, it refuses where later work would be lost; a forced undo
 * keeps that work under refs and names them. Refs, HEAD, index and files come back in one step, all or none.
 */
export async function applyUndoManifest({
  git,
  manifestId: id,
  onProgress = () => {},
  ...options
}: ApplyUndoOptions): Promise<UndoResult> {
  const { signal } = options
  throwIfCancelled(signal)
  onProgress('Loading undo manifest')
  const store = new UndoManifestStore(git)
  const manifest = await store.load(id, { signal })
  if (!manifest) throw syncRefusal(`No undo manifest found for ID '${id}'.`)

  onProgress('Validating safety')
  const tips = await readTips(git, manifest, { signal })
  const checkouts = await findOtherCheckouts(git, { signal })
  const { blocking, warnings: harmless } = await checkUndoSafety(git, manifest, tips, checkouts, { signal })
  // `force` lifts the objection to changed files, and `allowsNewCommits` the one to later commits.
  // Neither lifts `branch_checked_out`, so even a forced undo refuses to move a branch whose files
  // another worktree has open.
  const remaining = blocking.filter(({ type }) => {
    if (type === 'workdir_has_changes') return options.force !== true
    return type === 'branch_checked_out' || !allowsNewCommits(options)
  })
  if (remaining.length > 0) throw syncRefusal(`Undo blocked: ${remaining.map(({ message }) => message).join('; ')}`)

  const warnings = harmless.map(({ message }) => message)
  // Filled while the moves are still being planned. That is fine because a failed change throws,
  // so the caller gets this result only once the refs have really moved.
  const result: UndoResult = {
    deletedRefs: [],
    recreatedRefs: [],
    restoredRefs: [],
    cleanedInternalRefs: [],
    restoredHead: false,
    restoredWorkdir: false,
    warnings,
  }

  // Has to come before the moves: once a branch is deleted or moved back, no other ref may lead to
  // its later commits.
  const later = await setLaterWorkAside(git, id, manifest, tips, { signal })
  warnings.push(...later)

  const headBranch = await currentBranchOf(git, { signal })
  if (manifest.createdRefs.some(({ kind, name }) => kind === 'branch' && name === headBranch))
    warnings.push(`HEAD was on '${headBranch}' which is being deleted — detaching first.`)
  // The three loops below only plan. `from` is the value that a ref is expected to have, and null
  // stands for no ref: as `to` it deletes, as `from` it creates.
  const moves: RefMove[] = []
  for (const ref of manifest.createdRefs) {
    throwIfCancelled(signal)
    const { kind, name } = ref
    const current = tips.get(fullRefOf(ref))
    const usedAt = kind === 'branch' && checkouts.get(name)
    if (usedAt) warnings.push(`Kept ${describe(ref)}, which is checked out in ${usedAt}.`)
    if (!current || usedAt) continue
    onProgress(`Deleting ${describe(ref)}`)
    moves.push({ ref: fullRefOf(ref), from: current, to: null })
    result.deletedRefs.push({ kind, name })
  }
  for (const ref of manifest.deletedRefs) {
    throwIfCancelled(signal)
    const { kind, name, sha } = ref
    const title = `${describe(ref)} at ${shortSha(sha)}`
    onProgress(`Recreating ${title}`)
    const isGone = harmless.some((issue) => issue.type === 'deleted_branch_sha_unreachable' && issue.branch === name)
    // A branch may have been deleted and made anew under the same name. It still exists at this
    // point, but the deletion planned above frees the name. With the new one at B and the old one
    // at A, the plan holds B to null and null to A, which `joinMoves` turns into a single move
    // from B to A.
    const isFree = moves.some((move) => move.ref === fullRefOf(ref) && move.to === null)
    if (isGone || (!isFree && (await readRef(git, fullRefOf(ref))) !== null)) {
      warnings.push(`Could not recreate ${title} — SHA may be unreachable.`)
      continue
    }
    moves.push({ ref: fullRefOf(ref), from: null, to: sha })
    result.recreatedRefs.push({ kind, name, sha })
  }
  for (const ref of manifest.movedRefs) {
    const { kind, name, previousSha: sha } = ref
    onProgress(`Restoring ${describe(ref)} to ${shortSha(sha)}`)
    moves.push({ ref: fullRefOf(ref), from: tips.get(fullRefOf(ref)) ?? null, to: sha })
    result.restoredRefs.push({ kind, name, sha })
  }

  const refs = joinMoves(moves)
  if (await isAside(git, manifest, { signal })) {
    // A moved ref that is already at its old commit was planned with `from` equal to `to`, so it
    // is dropped here.
    await moveRefs(
      git.exec,
      refs.filter(({ from, to }) => from !== to),
      'undo',
    )
    result.restoredHead = true
    // `isAside` holds only without a backup, so a false value here doesn't keep the manifest from
    // being deleted below.
    result.restoredWorkdir = manifest.workdirClean
  } else {
    onProgress(`Restoring HEAD to ${manifest.previousHead.branch ?? shortSha(manifest.previousHead.sha)}`)
    await restoreCheckout(git, manifest, refs, result)
  }
  for (const { ref } of manifest.internalRefs ?? []) {
    throwIfCancelled(signal)
    onProgress(`Deleting internal ref '${ref}'`)
    // The undo itself has gone through by now, so a ref that can't be removed is worth a warning
    // and not an error. The same goes for the manifest below.
    await updateRefGuarded(git, ref, '', { remove: true }).then(
      () => result.cleanedInternalRefs.push(ref),
      () => warnings.push(`Could not delete internal ref '${ref}' — may have already been removed.`),
    )
  }
  // The manifest's refs hold what couldn't be restored, so only a whole undo drops it.
  if (manifest.workdirBackupSha && !result.restoredWorkdir) return result
  onProgress('Cleaning up undo manifest')
  await store
    .delete(id)
    .catch(() => warnings.push(`Failed to delete undo manifest '${id}' — can be cleaned up manually.`))
  return result
}

/** A branch that was made anew under an old name has one way back. */
const joinMoves = (moves: readonly RefMove[]): RefMove[] =>
  [...Map.groupBy(moves, ({ ref }) => ref).values()].map((same) => ({
    ref: same[0]!.ref,
    from: same[0]!.from,
    to: same.at(-1)!.to,
  }))

/** Brings refs, HEAD, index and files back in one step, with what was staged. */
async function restoreCheckout(
  git: SyncGitPort,
  { previousHead, workdirBackupSha: backup, workdirClean }: UndoManifest,
  refs: readonly RefMove[],
  result: UndoResult,
): Promise<void> {
  const { warnings } = result
  const { branch, sha } = previousHead
  const ref = branch === null ? undefined : fullRefOf({ kind: 'branch', name: branch })
  const moved = refs.find((move) => move.ref === ref)
  // Where the branch will be after the undo: the end of its planned move, or else where it is now.
  // Null means that HEAD was detached before, or that the branch doesn't exist and won't be
  // recreated.
  const tip = ref === undefined ? null : moved ? moved.to : await readRef(git, ref)
  if (branch !== null && tip === null)
    warnings.push(`Could not checkout branch '${branch}' — detached at ${shortSha(sha)} instead.`)
  // The commit that HEAD will stand on. It differs from the recorded one when the branch moved on
  // and the manifest has no move for it: recorded at A and now at C, it stays at C.
  const base = tip ?? sha
  if (base !== sha) warnings.push(`'${branch}' has later commits and keeps them.`)
  const head = tip === null ? sha : ref!

  // Makes git write the index, so it comes before the change.
  const now = ((await isWorkdirClean(git)) ? undefined : await createWorkdirBackup(git)) ?? 'HEAD'
  // `files` names the tree for the working directory and `index` the one for the index. HEAD is
  // passed on only when it has to change; `readHeadName` answers in the same two forms as `head`,
  // a full ref name or a commit, so the two can be compared.
  const restore = async (files: string, index: string) =>
    throwUnlessDone(
      await git.changeCheckout({
        reason: 'undo',
        refs,
        head: (await readHeadName(git)) === head ? undefined : head,
        prepare: replaceFiles(now, files, index),
      }),
    )
  const isBase = base === sha
  try {
    // A stash commit has the files in its own tree and the index in its second parent, so what was
    // staged comes back staged. On another base that tree would take back the later commits too,
    // so the base is laid down alone and the stash is applied on top further down.
    await (backup && isBase ? restore(backup, `${backup}^2`) : restore(base, base))
    // Not final when there is a backup and the base differs: the outcome of `applyStash` replaces
    // it.
    result.restoredWorkdir = backup !== undefined || workdirClean
  } catch (err) {
    // The files of the backup may be ignored by now, and nothing else has kept their later edits.
    if (!backup || !isBase || !hasGitErrorCode(err, 'LOCAL_CHANGES')) throw err
    warnings.push(errorMessage(err))
    // The second try does without the backup, so that refs and HEAD still come back. The false
    // value below makes the caller keep the manifest, and with it the way to the backup.
    await restore(base, base)
    result.restoredWorkdir = false
  }
  result.restoredHead = true
  if (backup && !isBase)
    result.restoredWorkdir = await git.applyStash(backup).then(
      () => true,
      () => false,
    )
  if (backup && !result.restoredWorkdir)
    warnings.push(
      `Could not restore working directory from backup (stash ${shortSha(backup)}). The stash object is preserved — you can apply it manually with: git stash apply ${backup}`,
    )
}

/** What is checked out: the full name of a branch, or a commit. */
async function readHeadName(git: SyncGitPort): Promise<string | null> {
  const name = await currentBranchOf(git)
  return name === null ? readRef(git, 'HEAD') : fullRefOf({ kind: 'branch', name })
}

/** For `prepare`: brings the files from one tree to another, untracked ones included, and gives the index a third. */
const replaceFiles =
  (now: string, files: string, index: string): CheckoutChange['prepare'] =>
  async ({ stage, inPlace, spare: env }) => {
    // Without rename detection each record has one status letter and one path. `-z` keeps git from
    // quoting unusual names.
    const list = ['diff-tree', '-r', '-z', '--raw', '--no-renames', '--no-abbrev', now, files]
    // A record such as `:100644 100644 … M`, NUL, `src/a.ts`, NUL yields the old mode, `M` and the
    // path. The sticky flag makes each match begin where the last one ended, so nothing inside a
    // path can pass for a record.
    const changes = [...(await inPlace(list)).matchAll(/:(\d+) [^\0]* ([A-Z])\0([^\0]+)\0/gy)]
    const root = (await inPlace(['rev-parse', '--show-toplevel'])).trim()
    // Text from git has one character per byte here: an `é` arrives as the two characters C3 and
    // A9. The root is decoded to real text, while the paths stay as they are, so that they can be
    // compared with the other lists from git below.
    const found = lookAtFiles(
      Buffer.from(root, 'latin1').toString(),
      changes.map(([, , , path]) => path!),
    )
    // `A` marks a path that `now` doesn't have. If a file lies there all the same, an ignored one
    // for example, the snapshot has no copy of it and writing over it would lose it. The lookup by
    // position needs `found` to be in the order of `changes`.
    const inTheWay = found.find(({ facts }, at) => facts !== null && changes[at]![2] === 'A')
    if (inTheWay)
      throw new GitCommandError('LOCAL_CHANGES', untrackedInTheWay(Buffer.from(inTheWay.path, 'latin1').toString()))

    // The commands that get `env` work on the index that is filled here from `now`, so the `diff`
    // below lists the files that no longer match the snapshot.
    await inPlace(['read-tree', now], { env })
    // It "fails" when files differ.
    await inPlace(['update-index', '-q', '--refresh'], { env }).catch(() => {})
    const edited = await inPlace(['diff', '--name-only', '--no-renames', '--ignore-submodules', '-z'], { env })
    // Git was told to overlook what somebody edits there, so it is left alone.
    const marked = (await inPlace(['ls-files', '-v', '-z'])).matchAll(/(?<=^|\0)[a-zS] ([^\0]+)/g)
    // `ls-files -v` shows entries marked assume-unchanged with a small letter and those marked
    // skip-worktree with `S`. A marked path counts as hidden only if its file really differs.
    const hidden = new Set(Array.from(marked, ([, path]) => path!)).intersection(new Set(edited.split('\0')))
    const replaced = found.filter(({ path }) => !hidden.has(path))
    // `now` was captured before this runs, so an edit made in between is in no backup. Only edits
    // to paths that would be replaced stop the undo; others are left out of account.
    const changed = new Set(edited.split('\0'))
    if (replaced.some(({ path }) => changed.has(path)))
      throw syncRefusal('The files changed while they were to be restored. Nothing was changed; try again.')

    // Goes from `now` to `files` as a merge of two trees, so a file that only `now` has is removed
    // from disk, even one that was untracked before it was captured.
    await stage(['read-tree', '-m', '-u', now, files], { env })
    // Runs without `-u`, so it sets the index and leaves the files alone. Files that are in
    // `files` but not in `index` thereby become untracked again.
    await inPlace(['read-tree', '--reset', index])
    return replaced
  }

/**
 * Full ref names with the commit each had at the start, or null where there was none. Deleted refs
 * aren't in here; they are read when their recreation is planned.
 */
type Tips = ReadonlyMap<string, string | null>

async function readTips(git: SyncGitPort, { createdRefs, movedRefs }: UndoManifest, options: OpOptions): Promise<Tips> {
  const tips = new Map<string, string | null>()
  for (const ref of [...createdRefs, ...movedRefs].map(fullRefOf)) tips.set(ref, await readRef(git, ref, options))
  return tips
}

/** The branches of the repository's other worktrees, with their paths. They would be at odds with a branch that moves. */
async function findOtherCheckouts(git: SyncGitPort, options: OpOptions): Promise<ReadonlyMap<string, string>> {
  // The branch of this checkout is left out because its files are brought back along with it.
  // Detached worktrees hold no branch, and prunable ones don't count.
  const [own, worktrees] = await Promise.all([currentBranchOf(git, options), git.listWorktrees(options)])
  return new Map(
    worktrees.flatMap(({ branchName, path, prunable }) =>
      branchName === undefined || branchName === own || prunable ? [] : [[branchName, path]],
    ),
  )
}

async function checkUndoSafety(
  git: SyncGitPort,
  manifest: UndoManifest,
  tips: Tips,
  checkouts: ReadonlyMap<string, string>,
  options: OpOptions,
): Promise<Record<'blocking' | 'warnings', UndoSafetyIssue[]>> {
  const { createdRefs, movedRefs, deletedRefs, previousHead } = manifest
  const blocking: UndoSafetyIssue[] = []
  const warnings: UndoSafetyIssue[] = []
  const note = (list: UndoSafetyIssue[], type: UndoSafetyIssue['type'], branch: string, message: string) =>
    list.push({ type, branch, message })

  for (const ref of createdRefs) {
    const [title, current] = [capitalized(describe(ref)), tips.get(fullRefOf(ref))]
    if (!current) note(warnings, 'branch_already_gone', ref.name, `${title} no longer exists — nothing to delete.`)
    else if (current !== ref.sha)
      note(
        blocking,
        'branch_has_new_commits',
        ref.name,
        `${title} has been modified since the operation (was ${shortSha(ref.sha)}, now ${shortSha(current)}). Deleting it would destroy work done after the operation.`,
      )
  }
  // For a ref that was moved from A to B: none or A gives a warning, B is as expected and gives
  // nothing, and some other commit C blocks, because work was added after the operation.
  for (const ref of movedRefs) {
    const current = tips.get(fullRefOf(ref))
    if (!current)
      note(
        warnings,
        'branch_already_gone',
        ref.name,
        `Moved ${describe(ref)} no longer exists — cannot restore its previous position.`,
      )
    else if (current === ref.previousSha)
      note(
        warnings,
        'branch_already_at_original',
        ref.name,
        `${capitalized(describe(ref))} is already at its pre-operation SHA — skipping.`,
      )
    else if (current !== ref.newSha)
      note(
        blocking,
        'branch_has_new_commits',
        ref.name,
        `${capitalized(describe(ref))} has been modified since the operation (was ${shortSha(ref.newSha)}, now ${shortSha(current)}). Moving it back would destroy work done after the operation.`,
      )
    // Created branches need no such check, since one that is in use elsewhere is kept and not
    // deleted.
    const usedAt = current && ref.kind === 'branch' && checkouts.get(ref.name)
    // Commits that were only regrouped have the same files.
    if (usedAt && (await git.exec(['diff-tree', '--name-only', ref.previousSha, current], options)) !== '')
      note(
        blocking,
        'branch_checked_out',
        ref.name,
        `${capitalized(describe(ref))} is checked out in ${usedAt}. Switch that worktree to another branch, or remove it, first.`,
      )
  }
  for (const ref of deletedRefs) {
    // `cat-file -e` answers by its exit code alone, so a rejected call means that the commit can't
    // be read.
    const isThere = await git.exec(['cat-file', '-e', ref.sha], options).then(
      () => true,
      () => false,
    )
    if (!isThere)
      note(
        warnings,
        'deleted_branch_sha_unreachable',
        ref.name,
        `SHA ${shortSha(ref.sha)} for deleted ${describe(ref)} is no longer reachable. Cannot recreate this ${ref.kind}.`,
      )
  }
  const isInTheWay = !(await isAside(git, manifest, options)) && (await readLaterChanges(git, manifest, options))
  if (isInTheWay)
    note(
      blocking,
      'workdir_has_changes',
      previousHead.branch ?? '',
      'The working directory has changes made after the operation. Commit or stash them first.',
    )
  return { blocking, warnings }
}

/** Whether the operation only wrote refs beside what is checked out, so that undoing it needs no file. */
async function isAside(
  git: SyncGitPort,
  { previousHead, workdirBackupSha, createdRefs, movedRefs }: UndoManifest,
  options: OpOptions,
): Promise<boolean> {
  const [branch, sha] = [await currentBranchOf(git, options), await readRef(git, 'HEAD', options)]
  const isOfHead = ({ kind, name }: NamedRef) => kind === 'branch' && name === branch
  const isThere = branch === previousHead.branch && sha === previousHead.sha
  // The last condition matters even when HEAD is where it was: if the checked-out branch is among
  // the refs to undo, moving it would leave index and files at odds with it.
  return !workdirBackupSha && isThere && ![...createdRefs, ...movedRefs].some(isOfHead)
}

/**
 * A stash commit of the files, unless they are as they were before or right after the operation: bringing the earlier ones
 * back loses nothing then.
 * What lies in other repositories within this one, such as submodules, is no change here.
 */
async function readLaterChanges(
  git: SyncGitPort,
  { id, previousHead, workdirBackupSha = previousHead.sha }: UndoManifest,
  { signal }: OpOptions,
): Promise<string | undefined> {
  if (await isWorkdirClean(git, { signal })) return undefined
  const backup = await createWorkdirBackup(git, { signal })
  if (!backup) return undefined
  const left = await readRef(git, leftFilesRefOf(id), { signal })
  // Trees are compared and not commits, since a fresh backup is a new commit even when the files
  // are the same. Without a recorded backup, the tree of the previous HEAD stands for the files
  // before the operation. `rev-parse` answers in the order asked, so the first line is the present
  // state.
  const commits = [backup, workdirBackupSha, ...(left ? [left] : [])]
  const trees = await git.exec(['rev-parse', ...commits.map((sha) => `${sha}^{tree}`)], { signal })
  const [now, ...known] = trees.trim().split('\n')
  return known.includes(now!) ? undefined : backup
}

/** Keeps what came after the operation under refs. Answers where it went. */
async function setLaterWorkAside(
  git: SyncGitPort,
  id: string,
  manifest: UndoManifest,
  tips: Tips,
  options: OpOptions,
): Promise<string[]> {
  const notes: string[] = []
  // Looks at the files anew and doesn't rely on the safety check, so edits made since then are
  // kept too.
  const backup = (await isAside(git, manifest, options)) ? undefined : await readLaterChanges(git, manifest, options)
  if (backup)
    notes.push(
      `Set the changes of the working directory aside. Get them back with: git stash apply ${await keepForcedAway(git, id, backup)}`,
    )
  // `expected` is where the operation left the ref. A ref that is still there, or is gone, has no
  // later commits to keep.
  const keepLater = async (ref: NamedRef, expected: string) => {
    const current = tips.get(fullRefOf(ref))
    if (!current || current === expected) return
    notes.push(`Kept the later commits of ${describe(ref)} under ${await keepForcedAway(git, id, current)}.`)
  }
  for (const ref of manifest.createdRefs) await keepLater(ref, ref.sha)
  // A ref that is back at its old commit differs from `newSha` too, but the undo takes nothing
  // from it.
  for (const ref of manifest.movedRefs)
    if (tips.get(fullRefOf(ref)) !== ref.previousSha) await keepLater(ref, ref.newSha)
  return notes
}
