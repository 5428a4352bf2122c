/*
 * Lets a branch's prepared or applied update follow the branch to a new name, and lists the
 * branches that have one. A rename holds the sync lock of the old name while refs, undo manifests,
 * review and state are copied, and then while the old entries are deleted. The state file is
 * written last, so its presence under the new name lets a repeated call skip the copy and go on
 * with the deletions. The change events are sent after the lock has been released.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson, recordOf } from '#common/json/read.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { createSyncGitPort, type SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import type { BranchFacts } from '#backend/repos/identity/branch-facts.ts'
import { acquireSyncLock, releaseSyncLock, syncFolderIn } from '#backend/repos/network/sync-lock.ts'
import { findCheckoutOf, readRefs, updateRefGuarded } from './git-port.ts'
import type { BranchSyncParts } from './sync-parts.ts'
import { deleteSyncReview, readSyncReview, writeSyncReview } from './sync-review.ts'
import {
  backupRefOf,
  deleteSyncState,
  readSyncState,
  reviewRefOf,
  writeSyncState,
  type SyncState,
} from './sync-state.ts'
import { UndoManifestStore, type UndoManifest } from './undo-manifests.ts'

/** What is known of the updates of a repository's branches. */
export const updatesOfBranches = ({ lib, events }: Pick<BranchSyncParts, 'lib' | 'events'>): BranchFacts => ({
  listBranches: async ({ path }) => listSyncedBranches(await lib.provider.findCommonGitDir(path)),
  async renameBranch({ path }, from, to) {
    const port = createSyncGitPort(lib, path)
    await renameSyncedBranch(port, from, to)
    const checkout = await findCheckoutOf(port, to)
    // The set avoids a double event: with no checkout found, or with the checkout at `path`
    // itself, one event is sent, otherwise two.
    for (const repoPath of new Set([path, checkout ?? path]))
      events.emit('sync-status-changed', { repoPath, branch: to })
  },
})

/** Lists the branches that have a prepared or applied update. */
async function listSyncedBranches(stateFolder: string): Promise<string[]> {
  const folder = join(syncFolderIn(stateFolder), 'states')
  // A missing folder means that no update was ever stored, and gives an empty list.
  const names = (await unlessMissing(readdir(folder))) ?? []
  const branches = names.map(async (name) => {
    // The branch name comes from the content, not from the file name. A file that disappears after
    // the listing is read as empty text instead of failing the whole list.
    const state = recordOf(parseJson((await unlessMissing(readOutsideText(join(folder, name)))) ?? ''))
    const branch = recordOf(state?.result)?.branch
    return typeof branch === 'string' ? [branch] : []
  })
  return (await Promise.all(branches)).flat()
}

/**
 * Takes what is known of a branch's update to its new name, so that it can still be applied or undone. The new name gets all
 * of it before the old one loses anything; what was cut off is done again. An update that the new name has itself stays.
 */
async function renameSyncedBranch(port: SyncGitPort, from: string, to: string): Promise<void> {
  const stateFolder = await port.findCommonGitDir()
  // Taken before the `try`, so that the `finally` releases only a lock that was really acquired.
  await acquireSyncLock(stateFolder, from)
  try {
    const state = await readSyncState(stateFolder, from)
    if (state && !(await readSyncState(stateFolder, to))) await copyToNewName(port, stateFolder, state, from, to)
    // The deletions run even if no state was found, which lets a later call finish a rename that
    // was cut off halfway through them.
    await deleteSyncReview(stateFolder, from)
    await deleteSyncState(stateFolder, from)
    // Each ref is removed only while it still holds the commit just read; one that doesn't exist
    // is skipped.
    for (const [ref, held] of await readRefs(port, [reviewRefOf(from), backupRefOf(from)]))
      if (held) await updateRefGuarded(port, ref, '', { remove: true, previousSha: held })
  } finally {
    await releaseSyncLock(stateFolder, from)
  }
}

async function copyToNewName(port: SyncGitPort, stateFolder: string, state: SyncState, from: string, to: string) {
  const refs = await readRefs(port, [reviewRefOf(from), backupRefOf(from)])
  for (const refOf of [reviewRefOf, backupRefOf]) {
    const held = refs.get(refOf(from))
    // No expected old value is passed, since a copy that was cut off may have left this ref behind
    // already.
    if (held) await updateRefGuarded(port, refOf(to), held, {})
  }
  const store = new UndoManifestStore(port)
  const updates = [state, state.replaced].filter((update) => update !== undefined)
  // An update and the one it replaced can each name two manifests. The set drops repeated ids, and
  // the check below skips absent ones.
  for (const id of new Set(updates.flatMap((update) => [update.undoManifestId, update.supersededUndoManifestId]))) {
    const manifest = id && (await store.load(id))
    // Saved under its old id, so the ids in the copied state remain valid.
    if (manifest) await store.save(renameInManifest(manifest, from, to))
  }
  // Reviews are looked up by branch and result commit. The rename changes only the branch, so the
  // same commit serves for both names.
  const review = await readSyncReview(stateFolder, from, state.result.newSha)
  if (review) await writeSyncReview(stateFolder, to, state.result.newSha, review)
  const { replaced } = state
  // Must stay the last step: once this state exists, a repeated rename no longer copies anything.
  await writeSyncState(stateFolder, to, {
    ...renameInUpdate(state, to),
    ...(replaced && { replaced: renameInUpdate(replaced, to) }),
  })
}

/**
 * `publishedTo` is worked out anew, so that it names the copied review ref and not the one about
 * to be deleted.
 */
const renameInUpdate = <Update extends SyncState>({ pushTarget, ...update }: Update, branch: string) => ({
  ...update,
  ...(pushTarget && { pushTarget: { ...pushTarget, branch } }),
  result: { ...update.result, branch, publishedTo: reviewRefOf(branch) },
})

/**
 * Only entries of kind `branch` are renamed, so a ref of another kind with the same name stays.
 * Doing it twice changes nothing more, as the old name is gone after the first time.
 */
function renameInManifest(manifest: UndoManifest, from: string, to: string): UndoManifest {
  const { previousHead, createdRefs, deletedRefs, movedRefs } = manifest
  const rename = <Ref extends { kind: string; name: string }>(refs: readonly Ref[]) =>
    refs.map((ref) => (ref.kind === 'branch' && ref.name === from ? { ...ref, name: to } : ref))
  return {
    ...manifest,
    previousHead: { ...previousHead, branch: previousHead.branch === from ? to : previousHead.branch },
    createdRefs: rename(createdRefs),
    deletedRefs: rename(deletedRefs),
    movedRefs: rename(movedRefs),
  }
}
