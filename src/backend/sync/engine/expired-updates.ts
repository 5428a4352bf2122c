import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { branchFileName, isNameLocked, isSyncLocked, syncFolderIn } from '#backend/repos/network/sync-lock.ts'
import { readRefs } from './git-port.ts'
import { removeSyncWorktree, scratchRootIn } from './scratch-worktree.ts'
import { deleteSyncReview } from './sync-review.ts'
import { backupRefOf, deleteSyncState, readSyncState, reviewRefOf, type SyncState } from './sync-state.ts'
import { heldRefsRoot, keptAwayRefsRoot, undoRefsRoot } from './undo-manifests.ts'

const dayMs = 24 * 60 * 60_000
/** As long as the files of a removed worktree can be brought back. */
const undoneWithinMs = 30 * dayMs
/** A branch that was renamed elsewhere gets its update back with the next look at the repository. */
const missedBranchMs = 7 * dayMs
const refsAtOnce = 500

/**
 * What updated and composed branches leave in a person's own repository keeps dropped commits alive and makes every fetch
 * slower. Removes what is too old to be undone, and what belongs to deleted branches. Answers how many refs went.
 */
export async function removeExpiredUpdates(port: SyncGitPort, now: number): Promise<number> {
  const stateFolder = await port.findCommonGitDir()
  await removeLeftWorktrees(port, stateFolder, now)
  const ofBranches = await removeUpdatesOfBranches(port, stateFolder, now)
  const refs = await listRefs(port, [undoRefsRoot, heldRefsRoot, keptAwayRefsRoot])
  const byId = Map.groupBy(refs, ({ name }) => idOf(name))
  const firstSeen = await noteFirstSeen(stateFolder, [...byId.keys()], now)
  const made = await readCreationTimes(
    port,
    refs.filter(({ name }) => name.startsWith(undoRefsRoot)),
  )
  const expired = [...byId].filter(([id]) => (made.get(id) ?? firstSeen.get(id) ?? now) < now - undoneWithinMs)
  const names = expired.flatMap(([, own]) => own.map(({ name }) => name))
  await deleteRefs(port, names)
  return ofBranches + names.length
}

/** Whoever makes a branch under the name of a deleted one would find its update there. */
export async function forgetUpdate(port: SyncGitPort, stateFolder: string, branch: string): Promise<number> {
  const state = await readSyncState(stateFolder, branch)
  const updates: Pick<SyncState, 'undoManifestId' | 'supersededUndoManifestId'>[] = state
    ? [state, ...(state.replaced ? [state.replaced] : [])]
    : []
  const ids = updates.flatMap((update) => [update.undoManifestId ?? [], update.supersededUndoManifestId ?? []].flat())
  const undos = ids.flatMap((id) => [undoRefsRoot + id, `${heldRefsRoot}${id}/`])
  const refs = await readRefs(port, [reviewRefOf(branch), backupRefOf(branch), ...undos])
  const names = [...refs.keys()].filter(Boolean)
  await deleteRefs(port, names)
  await deleteSyncReview(stateFolder, branch)
  await deleteSyncState(stateFolder, branch)
  return names.length
}

/** Where an update was under way when Orvane was killed. */
async function removeLeftWorktrees(port: SyncGitPort, stateFolder: string, now: number): Promise<void> {
  const root = scratchRootIn(stateFolder)
  for (const name of (await unlessMissing(readdir(root))) ?? []) {
    const facts = await unlessMissing(stat(join(root, name)))
    if (!facts || facts.mtimeMs > now - dayMs || (await isNameLocked(stateFolder, name))) continue
    await removeSyncWorktree(port, join(root, name))
  }
}

async function removeUpdatesOfBranches(port: SyncGitPort, stateFolder: string, now: number): Promise<number> {
  const folder = join(syncFolderIn(stateFolder), 'states')
  const files = (await unlessMissing(readdir(folder))) ?? []
  let removed = 0
  for (const file of files) {
    const path = join(folder, file)
    const [facts, text] = await Promise.all([unlessMissing(stat(path)), unlessMissing(readOutsideText(path))])
    const stored = recordOf(parseJson(text ?? ''))
    const branch = textOf(recordOf(stored?.result)?.branch)
    if (!facts || !branch || file !== `${branchFileName(branch)}.json`) continue
    const ageMs = now - facts.mtimeMs
    const isOld = stored?.applied === true && ageMs > undoneWithinMs
    if (!isOld && ageMs < missedBranchMs) continue
    const isGone = !(await readRefs(port, [headsPrefix + branch])).has(headsPrefix + branch)
    if ((isOld || isGone) && !(await isSyncLocked(stateFolder, branch))) {
      removed += await forgetUpdate(port, stateFolder, branch)
    }
  }
  return removed
}

interface FoundRef {
  name: string
  sha: string
}

async function listRefs(port: SyncGitPort, prefixes: readonly string[]): Promise<FoundRef[]> {
  return [...(await readRefs(port, prefixes))].flatMap(([name, sha]) => (name ? [{ name, sha }] : []))
}

const idOf = (name: string): string =>
  [undoRefsRoot, heldRefsRoot, keptAwayRefsRoot]
    .filter((root) => name.startsWith(root))
    .map((root) => name.slice(root.length).split('/')[0]!)[0] ?? name

/** When the manifests under these refs were written, by their ids. */
async function readCreationTimes(port: SyncGitPort, refs: readonly FoundRef[]): Promise<Map<string, number>> {
  if (refs.length === 0) return new Map()
  const output = await port.exec(['cat-file', '--batch'], { stdin: refs.map(({ sha }) => `${sha}\n`).join('') })
  // No line of a manifest looks like the one that git writes before each.
  const texts = new Map(
    output
      .split(/^(?=[0-9a-f]{40,64} blob \d+$)/m)
      .map((part) => [part.split(' ', 1)[0]!, part.slice(part.indexOf('\n') + 1)]),
  )
  return new Map(
    refs.flatMap(({ name, sha }) => {
      const at = Date.parse(textOf(recordOf(parseJson(texts.get(sha) ?? ''))?.createdAt) ?? '')
      return Number.isNaN(at) ? [] : [[idOf(name), at] as const]
    }),
  )
}

/** Git notes no time for these refs. What is gone is forgotten. */
async function noteFirstSeen(stateFolder: string, ids: readonly string[], now: number): Promise<Map<string, number>> {
  const path = join(syncFolderIn(stateFolder), 'first-seen.json')
  const known = recordOf(parseJson((await unlessMissing(readOutsideText(path))) ?? '')) ?? {}
  const times = new Map(ids.map((id) => [id, typeof known[id] === 'number' ? known[id] : now]))
  const isSame = times.size === Object.keys(known).length && ids.every((id) => known[id] === times.get(id))
  if (!isSame) await replaceFile(path, JSON.stringify(Object.fromEntries(times)))
  return times
}

async function deleteRefs(port: SyncGitPort, names: readonly string[]): Promise<void> {
  for (let from = 0; from < names.length; from += refsAtOnce) {
    const lines = names.slice(from, from + refsAtOnce).map((name) => `delete ${name}\n`)
    await port.exec(['update-ref', '--stdin'], { stdin: lines.join('') })
  }
}
