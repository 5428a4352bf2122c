import { join } from 'node:path'
import type { KeptFilesData } from '#common/git/error-codes.ts'
import type { SeenFiles } from '#common/git/seen-files.ts'
import { byteName } from '../checkout/place.ts'
import { lookAtFiles, statsOf } from '../checkout/swap-files.ts'
import { diffFileChoices } from '../diffs/chosen-files.ts'
import { resolveComparison } from '../diffs/comparison.ts'
import { GitCommandError } from '../errors/git-command-error.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'

/**
 * Finds the files that aren't what the person saw when they agreed. Callers who saw nothing mean whatever is there. Ask
 * before the files get second names, which counts as a change.
 */
export async function findUnseen(
  repo: RepositoryHandle,
  root: string,
  paths: readonly string[],
  seen: SeenFiles | undefined,
): Promise<Set<string>> {
  if (!seen) return new Set()
  const shown = new Map(seen.files?.flatMap(({ path, working }) => (working ? [[path, working]] : [])))
  const ids = await readShownIds(
    repo,
    paths.filter((path) => shown.has(path)),
  )
  // Programs may give a file any age, but not this one.
  const changedAt = (path: string) => Number(statsOf(join(root, path))?.ctimeNs ?? 0) / 1e6
  const isUnseen = (path: string) => (shown.has(path) ? ids.get(path) !== shown.get(path) : changedAt(path) > seen.at)
  return new Set(paths.filter(isUnseen))
}

/** Answers which of the files somebody has written into since. Looking at what a file holds takes longer than writing. */
export function noteFiles(root: string, paths: readonly string[]): () => Set<string> {
  const names = paths.map(byteName)
  const look = () => lookAtFiles(root, names).map(({ facts }) => facts)
  const before = look()
  return () => {
    const now = look()
    return new Set(paths.filter((_, at) => now[at] !== before[at]))
  }
}

/** As the diffs have them that a person reads. */
async function readShownIds(repo: RepositoryHandle, paths: readonly string[]): Promise<Map<string, string>> {
  if (paths.length === 0) return new Map()
  const comparison = await resolveComparison(repo, { kind: 'working' })
  const diffs = await diffFileChoices(
    repo,
    comparison,
    paths.map((path) => [path]),
    false,
  )
  return new Map(diffs.flatMap(({ files }) => files.flatMap(({ path, id }) => (id ? [[path, id]] : []))))
}

/** Once everything else is done. */
export function throwIfKept(paths: Iterable<string>): void {
  const kept = [...paths]
  if (kept.length === 0) return
  const what = kept.length === 1 ? `${kept[0]} has` : `${kept.length} files have`
  throw new GitCommandError('CHANGED_SINCE_SEEN', `${what} changed since you looked, so nothing was done there`, {
    data: { kept } satisfies KeptFilesData,
  })
}
