/*
 * Finds out in which commit, and under which path, each version of a conflicting file can be read.
 * Before the decision it does so for the base and both sides, by comparing the object ids of the
 * conflict with the trees of the commits. Once the commits exist, the result version is added to
 * the stored resolutions. That second step relies on the head noted in each round's record, and
 * follows the first-parent history from there to the tip.
 */
import type { FileVersion, SyncOperation, SyncResolution } from '#common/git/branch-sync.ts'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import type { GitConflictFile, GitTreeEntry } from '#backend/git/parsers/tree-entries.ts'
import type { GitExecPort } from '#backend/repos/facade/run-git.ts'
import type { RepositoryHandle } from '#backend/repos/library/repository-handle.ts'
import type { SideRevisions } from '../conflicts/conflict.ts'

/** Where the versions of a conflicting file stand, also when a side has renamed it. */

export type ConflictVersions = NonNullable<SyncResolution['versions']>
type RevisionReader = Pick<RepositoryHandle['revision'], 'getTreeForRevision'>

interface VersionRevisions extends Partial<SideRevisions> {
  operation: SyncOperation
}

export async function conflictVersions(
  { commits, revision }: Pick<RepositoryHandle, 'commits' | 'revision'>,
  conflictEntries: readonly GitConflictFile[],
  { operation, base, ours, theirs }: VersionRevisions,
  signal: AbortSignal | undefined,
): Promise<Map<string, ConflictVersions>> {
  // A rebase merges one commit's own change, not all since the branch began.
  const before = operation === 'merge' ? base : theirs && (await commits.getCommit(theirs))?.parents[0]
  // Each path gets an entry up front, even if no version is found for it. The assignment in locate
  // depends on that.
  const versions = new Map<string, ConflictVersions>(conflictEntries.map(({ path }) => [path, {}]))
  // Each row ties the name used in the result to its commit and to the name of the stage in the
  // conflict entry.
  const stages = [
    ['base', before, 'base'],
    ['ours', ours, 'current'],
    ['theirs', theirs, 'incoming'],
  ] as const
  const locate = async ([side, sha, stage]: (typeof stages)[number]) => {
    if (!sha) return
    // A path whose entry lacks this stage is kept with undefined, which stands for a side that
    // doesn't have the file.
    const expected = new Map(conflictEntries.map((entry) => [entry.path, entry[stage]?.oid]))
    for (const [path, version] of await locateVersions(revision, sha, expected, signal))
      versions.get(path)![side] = version
  }
  // The three lookups can run together, because each writes a different key of the shared entries.
  await Promise.all(stages.map(locate))
  return versions
}

/**
 * Finds the versions of each file. A renamed one is known by its content, and so only where nothing else has the same.
 */
export async function locateVersions(
  revisionReader: RevisionReader,
  sha: string,
  expectedObjects: ReadonlyMap<string, string | undefined>,
  signal: AbortSignal | undefined,
): Promise<Map<string, FileVersion>> {
  const found = new Map<string, FileVersion>()
  const present = await readObjects(revisionReader, sha, [...expectedObjects.keys()], signal)
  let byObject: Map<string, GitTreeEntry[]> | undefined
  for (const [path, oid] of expectedObjects) {
    throwIfCancelled(signal)
    // A version with a commit but no path says that the file doesn't exist there. That differs
    // from a path missing in the map, whose version could not be located.
    if (!oid) {
      found.set(path, { sha })
      continue
    }
    if (present.get(path) === oid) {
      found.set(path, { sha, path })
      continue
    }
    // The whole tree is read at the first file that isn't at its own path, and then reused for the
    // rest. When all files are where they are expected, it is never read.
    byObject ??= Map.groupBy(
      (await revisionReader.getTreeForRevision(sha, undefined, signal)).filter(({ type }) => type === 'blob'),
      (entry) => entry.oid,
    )
    const [only, ...others] = byObject.get(oid) ?? []
    // If "a.ts" is gone and its object stands only at "b.ts", the version gets the path "b.ts".
    // With two files of that content the choice would be a guess, so none is recorded.
    if (only && others.length === 0) found.set(path, { sha, path: only.path })
  }
  return found
}

async function readObjects(
  revisionReader: RevisionReader,
  sha: string,
  paths: readonly string[],
  signal?: AbortSignal,
): Promise<Map<string, string>> {
  // Without paths there is nothing to ask for, so the tree is not read.
  if (paths.length === 0) return new Map()
  const entries = await revisionReader.getTreeForRevision(sha, { paths: [...paths] }, signal)
  return new Map(entries.map(({ path, oid }) => [path, oid]))
}

/** What became of one stop. */
export interface RoundRecord {
  /** Where the stop began. */
  head?: string
  /** Nothing was left of the replayed commit. */
  dropped?: boolean
  resolutions: SyncResolution[]
}

/**
 * Changes the resolutions inside the records in place and returns nothing.
 */
export async function attachResultVersions(
  git: GitExecPort,
  revisionReader: RevisionReader,
  roundRecords: readonly RoundRecord[],
  tip: string,
): Promise<void> {
  // The records are expected in the order of the run: the log starts at the first head, and
  // commits before it are not found.
  const first = roundRecords.find(({ head }) => head)
  if (!first) return
  const log = await git.exec(['rev-list', '--first-parent', '--parents', tip, `^${first.head}`])
  // Turns the log around, from a first parent to the commit made on top of it. The line "c2 c1"
  // becomes c1 → c2, so a round that began at c1 has its result in c2.
  const next = new Map(
    log.split('\n').map((line) => {
      const [sha = '', parent = ''] = line.split(' ')
      return [parent, sha]
    }),
  )
  for (const { head, dropped, resolutions } of roundRecords) {
    // A dropped commit left nothing behind, so its result is the state at the head itself. A head
    // without a child in the log is skipped.
    const sha = head && (dropped ? head : next.get(head))
    if (!sha) continue
    const files = resolutions.map(({ file }) => file)
    const present = await readObjects(revisionReader, sha, files)
    for (const resolution of resolutions) {
      const { file } = resolution
      // Versions found earlier are kept. A file that the resulting commit lacks gets the commit
      // without a path.
      resolution.versions = { ...resolution.versions, result: present.has(file) ? { sha, path: file } : { sha } }
    }
  }
}
