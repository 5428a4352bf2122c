/*
 * Moves a set of branches and tags in one step, after recording how to undo it. `writeUndoably`
 * sorts the changes into an undo manifest, saves it, and then moves the refs, either directly or
 * together with the checkout when the caller passes one. If that fails, the manifest is dropped
 * only when the refs still stand as they did. The name checks stand apart: a caller gets the
 * existing names from `listBranchNames` and hands them to `checkNewNames` before it plans new
 * branches.
 */
import { errorMessage } from '#common/text/error-message.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { createWorkdirBackup } from '#backend/repos/facade/workdir-backup.ts'
import { isValidRefName } from '#backend/git/process/classify.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import type { CheckoutChange } from '#backend/repos/checkout/checkout-change.ts'
import { moveRefs, readRefs, type RefMove } from '#backend/repos/checkout/ref-moves.ts'
import { throwUnlessDone } from '#backend/repos/checkout/tree-moves.ts'
import { updateRefGuarded } from '../engine/git-port.ts'
import {
  createUndoId,
  fullRefOf,
  leftFilesRefOf,
  UndoManifestStore,
  type RefKind,
  type UndoManifest,
} from '../engine/undo-manifests.ts'
import type { WorkspaceCapture } from '../engine/workspace-capture.ts'
import { ComposeError, ComposePreconditionError } from './compose-errors.ts'

/** Without `previousSha` the ref is new, without `newSha` it goes. */
export interface RefChange {
  kind: RefKind
  name: string
  previousSha?: string
  newSha?: string
}

/**
 * Git refuses `topic` beside `topic/a`, whichever came first. The slash in the test keeps `topic`
 * and `topics` from counting as a clash.
 */
const isInWayOf = (one: string, other: string) => other.startsWith(`${one}/`) || one.startsWith(`${other}/`)

export async function listBranchNames(git: SyncGitPort): Promise<string[]> {
  const output = await git.exec(['for-each-ref', '--format=%(refname:lstrip=2)', 'refs/heads/'])
  return output.split('\n').filter(Boolean)
}

/** Why these names can't be given to new branches. Empty when they can. */
export function findNameFaults(names: readonly string[], existing: readonly string[]): string[] {
  return names.flatMap((name, at) => {
    if (!isValidRefName(name)) return [`'${name}' is not a name that git accepts for a branch`]
    // A name is also held against those before it in the same list, so `['a', 'a']` gives one
    // fault, for the second.
    const others = [...existing, ...names.slice(0, at)]
    // Some disks don't tell case apart.
    const taken = others.find((other) => other.toLowerCase() === name.toLowerCase())
    if (taken !== undefined) return [`there is a branch '${taken}' already`]
    const inTheWay = others.find((other) => isInWayOf(other, name))
    return inTheWay === undefined ? [] : [`'${name}' can't be made beside the branch '${inTheWay}'`]
  })
}

export function checkNewNames(names: readonly string[], existing: readonly string[]): void {
  const [fault] = findNameFaults(names, existing)
  if (fault) throw new ComposePreconditionError(`Choose another name: ${fault}.`)
}

export interface PreparedWrite {
  changes: readonly RefChange[]
  description: string
  /** What becomes of the checkout in the same step. */
  checkout?: Pick<CheckoutChange, 'prepare'> & {
    /** The branch that is checked out afterwards, where that changes. */
    branch?: string
  }
}

/** Stores how to undo the changes before the first of them. All are made, or none. Answers the undo's id. */
export async function writeUndoably(
  git: SyncGitPort,
  { headSha, headBranch, workdirClean, workdirBackupSha }: WorkspaceCapture,
  { changes, description, checkout }: PreparedWrite,
): Promise<string> {
  const manifest: UndoManifest = {
    version: 1,
    id: createUndoId(),
    createdAt: new Date().toISOString(),
    description,
    previousHead: { sha: headSha, branch: headBranch },
    workdirClean,
    ...(workdirBackupSha && { workdirBackupSha }),
    createdRefs: [],
    deletedRefs: [],
    movedRefs: [],
  }
  for (const { kind, name, previousSha, newSha } of changes) {
    // A change needs at least one of its two shas: the `!` relies on a change without
    // `previousSha` having a `newSha`.
    if (previousSha === undefined) manifest.createdRefs.push({ kind, name, sha: newSha! })
    else if (newSha === undefined) manifest.deletedRefs.push({ kind, name, sha: previousSha })
    else manifest.movedRefs.push({ kind, name, previousSha, newSha })
  }
  // `null` means that the ref doesn't exist on that side: a new branch goes from `null` to its
  // sha, a deleted one from its sha to `null`.
  const refs = changes.map((change) => ({
    ref: fullRefOf(change),
    from: change.previousSha ?? null,
    to: change.newSha ?? null,
  }))
  const store = new UndoManifestStore(git)
  await store.save(manifest)
  try {
    // What HEAD was at the capture: a sha when detached, otherwise the full ref of the branch.
    const whileOn = headBranch === null ? headSha : headsPrefix + headBranch
    if (checkout) await changeCheckout(git, whileOn, refs, checkout)
    else await moveRefs(git.exec, refs, 'compose').catch(throwMoved)
  } catch (err) {
    // The error may have come after the refs moved, and then the manifest is still needed for the
    // undo. It goes only when every ref has its old value. A failed delete is swallowed so that
    // the caller gets the first error.
    if (await hasNoneOf(git, changes)) await store.delete(manifest.id).catch(() => {})
    throw err
  }
  // Without it an undo only asks more often.
  const left = await createWorkdirBackup(git).catch(() => undefined)
  // The refs have moved by now, so a failure here is swallowed and the caller still gets the
  // undo's id.
  if (left) await updateRefGuarded(git, leftFilesRefOf(manifest.id), left, {}).catch(() => {})
  return manifest.id
}

function throwMoved(err: unknown): never {
  throw new ComposeError(
    'OPERATION_FAILED',
    'A branch moved, or one of that name was made, while the commits were composed. Nothing was changed; try again.',
    err,
  )
}

async function changeCheckout(
  git: SyncGitPort,
  whileOn: string,
  refs: readonly RefMove[],
  { prepare, branch }: NonNullable<PreparedWrite['checkout']>,
): Promise<void> {
  const outcome = await git
    .changeCheckout({
      reason: 'compose',
      refs,
      head: branch && headsPrefix + branch,
      whileOn,
      prepare,
    })
    .catch((err: unknown) => {
      // A `CodedError` already says what went wrong and passes as it is. Only then is the text
      // searched for signs of a failed ref update; other errors are rethrown unchanged.
      throw err instanceof CodedError ? err : isRefFailure(err) ? throwMoved(err) : err
    })
  // A locked index has nothing to do with the person's changes, so that refusal is left to
  // `throwUnlessDone`.
  if (outcome.is === 'refused' && outcome.because !== 'index-locked')
    throw new ComposePreconditionError(
      'Some of the uncommitted changes are in files that go to another branch. Commit or stash them first, or keep the original.',
    )
  throwUnlessDone(outcome)
}

/**
 * Goes by the text alone, so an error that merely mentions `update-ref` counts too.
 */
const isRefFailure = (err: unknown) => /cannot lock ref|update-ref/.test(errorMessage(err))

async function hasNoneOf(git: SyncGitPort, changes: readonly RefChange[]): Promise<boolean> {
  const shas = await readRefs(git.exec, ['refs/heads/', 'refs/tags/'])
  // For a new ref `previousSha` is `undefined`, which matches a ref that isn't there.
  return changes.every((change) => shas.get(fullRefOf(change)) === change.previousSha)
}
