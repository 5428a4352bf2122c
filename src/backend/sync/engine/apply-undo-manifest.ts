import { throwIfCancelled } from '#common/async/cancellation.ts'
import { pathspecBatches, pathspecInput } from '#backend/git/process/safe-arguments.ts'
import { untrackedInTheWay } from '#backend/repos/errors/reason-mappings.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { findUntrackedInTheWay, splitNul } from '#backend/repos/facade/untracked-in-the-way.ts'
import { createWorkdirBackup, listUntrackedFiles } from '#backend/repos/facade/workdir-backup.ts'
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
 * keeps that work under refs and names them. After that, each step that fails is a warning, so that one stuck ref doesn't
 * leave the rest half undone.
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
  const remaining = blocking.filter(({ type }) => {
    if (type === 'workdir_has_changes') return options.force !== true
    return type === 'branch_checked_out' || !allowsNewCommits(options)
  })
  if (remaining.length > 0) throw syncRefusal(`Undo blocked: ${remaining.map(({ message }) => message).join('; ')}`)

  const warnings = harmless.map(({ message }) => message)
  const result: UndoResult = {
    deletedRefs: [],
    recreatedRefs: [],
    restoredRefs: [],
    cleanedInternalRefs: [],
    restoredHead: false,
    restoredWorkdir: false,
    warnings,
  }
  /** True when the step worked. */
  const attempt = async (step: () => Promise<unknown>, warning: string): Promise<boolean> => {
    try {
      await step()
      return true
    } catch {
      warnings.push(warning)
      return false
    }
  }

  const leavesFiles = await isAside(git, manifest, { signal })
  const setAside = leavesFiles ? undefined : await setWorkdirAside(git, id, manifest, { signal })
  if (setAside) warnings.push(setAside)
  const keepLater = async (ref: NamedRef, expected: string) => {
    const current = tips.get(fullRefOf(ref))
    if (!current || current === expected) return
    warnings.push(`Kept the later commits of ${describe(ref)} under ${await keepForcedAway(git, id, current)}.`)
  }
  for (const ref of manifest.createdRefs) await keepLater(ref, ref.sha)
  for (const ref of manifest.movedRefs)
    if (tips.get(fullRefOf(ref)) !== ref.previousSha) await keepLater(ref, ref.newSha)

  const headBranch = await currentBranchOf(git, { signal })
  const isHead = ({ kind, name }: NamedRef) => kind === 'branch' && name === headBranch
  if (manifest.createdRefs.some(isHead))
    warnings.push(`HEAD was on '${headBranch}' which is being deleted — detaching first.`)
  // The files then stay those of HEAD, whatever becomes of its branch, and the checkout below moves them.
  if ([...manifest.createdRefs, ...manifest.movedRefs].some(isHead)) await git.exec(['checkout', '--detach'])

  for (const ref of manifest.createdRefs) {
    throwIfCancelled(signal)
    onProgress(`Deleting ${describe(ref)}`)
    const { kind, name } = ref
    const current = tips.get(fullRefOf(ref)) ?? undefined
    const usedAt = kind === 'branch' && checkouts.get(name)
    if (usedAt) {
      warnings.push(`Kept ${describe(ref)}, which is checked out in ${usedAt}.`)
      continue
    }
    const remove = () => updateRefGuarded(git, fullRefOf(ref), '', { remove: true, previousSha: current })
    if (current && (await attempt(remove, `Could not delete ${describe(ref)} — may have already been removed.`)))
      result.deletedRefs.push({ kind, name })
  }
  for (const { kind, name, sha } of manifest.deletedRefs) {
    throwIfCancelled(signal)
    const title = `${describe({ kind, name })} at ${shortSha(sha)}`
    onProgress(`Recreating ${title}`)
    const recreate = () => updateRefGuarded(git, fullRefOf({ kind, name }), sha, { mustNotExist: true })
    if (await attempt(recreate, `Could not recreate ${title} — SHA may be unreachable.`))
      result.recreatedRefs.push({ kind, name, sha })
  }
  for (const ref of manifest.movedRefs) {
    throwIfCancelled(signal)
    const { kind, name, previousSha: sha } = ref
    onProgress(`Restoring ${describe(ref)} to ${shortSha(sha)}`)
    const current = tips.get(fullRefOf(ref))
    const guard = current ? { previousSha: current } : { mustNotExist: true }
    const restore = () => updateRefGuarded(git, fullRefOf(ref), sha, guard)
    if (await attempt(restore, `Could not restore ${describe(ref)} — update-ref failed.`))
      result.restoredRefs.push({ kind, name, sha })
  }
  for (const { ref } of manifest.internalRefs ?? []) {
    throwIfCancelled(signal)
    onProgress(`Deleting internal ref '${ref}'`)
    const remove = () => updateRefGuarded(git, ref, '', { remove: true })
    if (await attempt(remove, `Could not delete internal ref '${ref}' — may have already been removed.`))
      result.cleanedInternalRefs.push(ref)
  }

  result.restoredHead = leavesFiles || (await restoreHead(git, manifest, onProgress, warnings))
  result.restoredWorkdir = manifest.workdirClean
  const { workdirBackupSha: backup } = manifest
  if (backup) {
    onProgress('Restoring working directory from backup')
    result.restoredWorkdir = await attempt(
      async () => {
        const inTheWay = await findIgnoredInTheWay(git, backup)
        if (inTheWay !== undefined) {
          warnings.push(untrackedInTheWay(inTheWay))
          throw new Error('An ignored file is in the way')
        }
        await git.exec(['stash', 'apply', backup])
        await git.exec(['reset', '--quiet'])
        await restageDeleted(git, backup)
      },
      `Could not restore working directory from backup (stash ${shortSha(backup)}). The stash object is preserved — you can apply it manually with: git stash apply ${backup}`,
    )
  }
  // The manifest's refs hold what couldn't be restored, so only a whole undo drops it.
  if (!result.restoredHead || (backup && !result.restoredWorkdir)) return result
  onProgress('Cleaning up undo manifest')
  await attempt(() => store.delete(id), `Failed to delete undo manifest '${id}' — can be cleaned up manually.`)
  return result
}

/** A file that the backup has may be ignored by now. Git would overwrite it, and nothing else has kept its later edits. */
async function findIgnoredInTheWay(git: SyncGitPort, backup: string): Promise<string | undefined> {
  const list = ['diff', '--name-only', '--no-renames', '--diff-filter=A', '-z', 'HEAD', backup, '--']
  return findUntrackedInTheWay((args) => git.exec(args), splitNul(await git.exec(list)))
}

/** What was staged of a file before it was deleted is only in the index. */
async function restageDeleted(git: SyncGitPort, backup: string): Promise<void> {
  const list = async (filter: string, from: string, to: string) =>
    splitNul(
      await git.exec(['diff', '--name-only', '--no-renames', `--diff-filter=${filter}`, '-z', from, to, '--'], {
        encoding: 'latin1',
      }),
    )
  const staged = new Set(await list('d', `${backup}^`, `${backup}^2`))
  const paths = (await list('D', `${backup}^2`, backup)).filter((path) => staged.has(path))
  if (paths.length === 0) return
  const { args, stdin } = pathspecInput(paths)
  await git.exec(['restore', '--staged', `--source=${backup}^2`, ...args], { stdin: Buffer.from(stdin, 'latin1') })
}

type Tips = ReadonlyMap<string, string | null>

async function readTips(git: SyncGitPort, { createdRefs, movedRefs }: UndoManifest, options: OpOptions): Promise<Tips> {
  const tips = new Map<string, string | null>()
  for (const ref of [...createdRefs, ...movedRefs].map(fullRefOf)) tips.set(ref, await readRef(git, ref, options))
  return tips
}

/** The branches of the repository's other worktrees, with their paths. They would be at odds with a branch that moves. */
async function findOtherCheckouts(git: SyncGitPort, options: OpOptions): Promise<ReadonlyMap<string, string>> {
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
  const commits = [backup, workdirBackupSha, ...(left ? [left] : [])]
  const trees = await git.exec(['rev-parse', ...commits.map((sha) => `${sha}^{tree}`)], { signal })
  const [now, ...known] = trees.trim().split('\n')
  return known.includes(now!) ? undefined : backup
}

/** Makes room for what comes back. Answers where later changes went, if there were any. */
async function setWorkdirAside(
  git: SyncGitPort,
  id: string,
  manifest: UndoManifest,
  options: OpOptions,
): Promise<string | undefined> {
  if (await isWorkdirClean(git, options)) return undefined
  // Before the backup: a file that appears meanwhile stays.
  const untracked = await listUntrackedFiles(git, options)
  const backup = await readLaterChanges(git, manifest, options)
  const ref = backup && (await keepForcedAway(git, id, backup))
  await git.exec(['reset', '--hard', '--quiet'])
  for (const paths of pathspecBatches(untracked)) await git.exec(['clean', '-f', '-q', '--', ...paths])
  return ref && `Set the changes of the working directory aside. Get them back with: git stash apply ${ref}`
}

async function restoreHead(
  git: SyncGitPort,
  { previousHead: { sha, branch } }: UndoManifest,
  onProgress: (text: string) => void,
  warnings: string[],
): Promise<boolean> {
  const label = branch ?? shortSha(sha)
  // Git would take an ignored file for one that nobody misses.
  const checkout = ['checkout', '--quiet', '--no-overwrite-ignore']
  onProgress(`Restoring HEAD to ${label}`)
  try {
    const tip = branch === null ? null : await readRef(git, fullRefOf({ kind: 'branch', name: branch }))
    if (branch !== null && tip !== null) {
      await git.exec([...checkout, branch, '--'])
      if (tip !== sha) warnings.push(`'${branch}' has later commits and keeps them.`)
      return true
    }
    await git.exec([...checkout, '--detach', sha])
    if (branch !== null) warnings.push(`Could not checkout branch '${branch}' — detached at ${shortSha(sha)} instead.`)
    return true
  } catch {
    warnings.push(`Could not restore HEAD to ${label}.`)
    return false
  }
}
