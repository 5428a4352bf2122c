import { errorMessage } from '#common/text/error-message.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { createWorkdirBackup } from '#backend/repos/facade/workdir-backup.ts'
import { isValidRefName } from '#backend/git/process/classify.ts'
import { currentBranchOf, updateRefGuarded } from '../engine/git-port.ts'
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

const isInWayOf = (one: string, other: string) => other.startsWith(`${one}/`) || one.startsWith(`${other}/`)

/** Writes all refs, or none: each only while it is where it was seen. */
export async function writeRefs(git: SyncGitPort, changes: readonly RefChange[]): Promise<void> {
  const gone = changes.filter(({ newSha }) => newSha === undefined)
  const kept = changes.filter(({ newSha }) => newSha !== undefined)
  // Git doesn't take `a` away and make `a/b` in one go.
  const inTheWay = gone.some((one) => kept.some((other) => one.kind === other.kind && isInWayOf(one.name, other.name)))
  if (!inTheWay) return writeTogether(git, changes)
  await writeTogether(git, gone)
  try {
    await writeTogether(git, kept)
  } catch (err) {
    await writeTogether(git, gone.map(reversed))
    throw err
  }
}

export const reversed = ({ kind, name, previousSha, newSha }: RefChange): RefChange => ({
  kind,
  name,
  ...(newSha !== undefined && { previousSha: newSha }),
  ...(previousSha !== undefined && { newSha: previousSha }),
})

async function writeTogether(git: SyncGitPort, changes: readonly RefChange[]): Promise<void> {
  const lines = changes.map((change) => {
    const ref = fullRefOf(change)
    const { previousSha, newSha } = change
    if (newSha === undefined) return `delete ${ref} ${previousSha}\n`
    return previousSha === undefined ? `create ${ref} ${newSha}\n` : `update ${ref} ${newSha} ${previousSha}\n`
  })
  if (lines.length === 0) return
  await git.exec(['update-ref', '-m', 'compose', '--stdin'], { stdin: lines.join('') }).catch((err: unknown) => {
    throw new ComposeError(
      'OPERATION_FAILED',
      'A branch moved, or one of that name was made, while the commits were composed. Nothing was changed; try again.',
      err,
    )
  })
}

export async function listBranchNames(git: SyncGitPort): Promise<string[]> {
  const output = await git.exec(['for-each-ref', '--format=%(refname:lstrip=2)', 'refs/heads/'])
  return output.split('\n').filter(Boolean)
}

/** Why these names can't be given to new branches. Empty when they can. */
export function findNameFaults(names: readonly string[], existing: readonly string[]): string[] {
  return names.flatMap((name, at) => {
    if (!isValidRefName(name)) return [`'${name}' is not a name that git accepts for a branch`]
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
  /** Brings index, files or HEAD in line once the refs are written. When it fails, they go back. */
  settle?: () => Promise<void>
}

/** Stores how to undo the changes before the first of them. Answers the undo's id. */
export async function writeUndoably(
  git: SyncGitPort,
  { headSha, headBranch, workdirClean, workdirBackupSha }: WorkspaceCapture,
  { changes, description, settle }: PreparedWrite,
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
    if (previousSha === undefined) manifest.createdRefs.push({ kind, name, sha: newSha! })
    else if (newSha === undefined) manifest.deletedRefs.push({ kind, name, sha: previousSha })
    else manifest.movedRefs.push({ kind, name, previousSha, newSha })
  }
  const store = new UndoManifestStore(git)
  await store.save(manifest)
  try {
    await writeRefs(git, changes)
  } catch (err) {
    if (await hasNoneOf(git, changes)) await store.delete(manifest.id).catch(() => {})
    throw err
  }
  try {
    if (settle) {
      if ((await currentBranchOf(git)) !== headBranch) throw new Error('Another branch was checked out meanwhile.')
      await settle()
    }
  } catch (err) {
    await writeRefs(git, changes.map(reversed))
    // Files may have changed by now, and the way back holds them as they were.
    const text = `${errorMessage(err)} The branches are where they were. Should a file lack something, undo ${manifest.id} with force.`
    throw new ComposeError('OPERATION_FAILED', text, err)
  }
  // Without it an undo only asks more often.
  const left = await createWorkdirBackup(git).catch(() => undefined)
  if (left) await updateRefGuarded(git, leftFilesRefOf(manifest.id), left, {}).catch(() => {})
  return manifest.id
}

async function hasNoneOf(git: SyncGitPort, changes: readonly RefChange[]): Promise<boolean> {
  const listed = await git.exec(['for-each-ref', '--format=%(refname) %(objectname)', 'refs/heads/', 'refs/tags/'])
  const shas = new Map(listed.split('\n').map((line) => line.split(' ', 2) as [string, string]))
  return changes.every((change) => shas.get(fullRefOf(change)) === change.previousSha)
}
