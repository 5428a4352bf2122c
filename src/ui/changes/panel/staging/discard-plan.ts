import { countFiles, isUntracked, uncountedAmong, type StagingModel } from './staging-model.ts'

export interface DiscardChoice {
  scope: 'selected' | 'unstaged' | 'staged'
  paths: readonly string[]
}

/** What the discard button of a list would take. */
export interface DiscardPlan {
  primary: DiscardChoice | null
  /** With the modifier key. */
  alt: DiscardChoice | null
  blocked: 'busy' | 'conflicted' | 'empty' | null
}

interface PlanInput {
  listed: readonly string[]
  selected: readonly string[]
  staging: StagingModel
  isBusy: boolean
}

export function planDiscard({ listed, selected, staging, isBusy }: PlanInput): DiscardPlan {
  const { byPath, conflicted, folderPaths } = staging
  const folders = listed.filter((path) => folderPaths.has(path))
  const isInside = (path: string) => folders.some((folder) => folder !== path && path.startsWith(folder))
  const candidates = listed.filter((path) => byPath.has(path) && !conflicted.has(path) && !isInside(path))
  const [unstaged, staged] = [false, true].map((isStaged) =>
    candidates.filter((path) => (byPath.get(path) === true) === isStaged),
  )
  const scope: DiscardChoice | null = unstaged!.length
    ? { scope: 'unstaged', paths: unstaged! }
    : staged!.length
      ? { scope: 'staged', paths: staged! }
      : null
  const known = new Set(candidates)
  const chosen = [...new Set(selected)].filter((path) => known.has(path))
  const choice: DiscardChoice | null = chosen.length >= 2 ? { scope: 'selected', paths: chosen } : null
  const primary = choice ?? scope
  return {
    primary,
    alt: choice && scope,
    blocked: isBusy ? 'busy' : conflicted.size > 0 ? 'conflicted' : primary ? null : 'empty',
  }
}

/** Where the person chose to discard. */
export interface DiscardOrigin {
  /** A folder, of which the paths are all that can be discarded. */
  folder?: string | undefined
  /** The scope that the list's own button means. */
  scope?: DiscardChoice['scope']
}

export type DiscardKind = 'unstaged' | 'staged' | 'all'

/** One call of the back end. */
export interface DiscardStep {
  kind: 'unstaged' | 'staged'
  paths: readonly string[]
}

/**
 * What discarding takes of these files: their unstaged changes, and the staged ones only of a file that has no others. What
 * becomes staged in the meantime is not touched.
 */
export function splitDiscard({ byPath }: StagingModel, paths: readonly string[]): DiscardStep[] {
  const groups = Map.groupBy(paths, (path) => (byPath.get(path) === true ? 'staged' : 'unstaged'))
  return (['unstaged', 'staged'] as const).flatMap((kind) => {
    const group = groups.get(kind)
    return group ? [{ kind, paths: group }] : []
  })
}

export interface DiscardFacts {
  kind: DiscardKind
  count: number
  /** The one file, or the first. */
  path: string
  uncounted: readonly string[]
  /** Files that keep staged changes. */
  keepStaged: number
  /** Files whose staged changes go, beside others. */
  loseStaged: number
  /** Staged files that go altogether, since no commit has them. */
  added: number
  untracked: number
}

export function readDiscardFacts(
  staging: StagingModel,
  paths: readonly string[],
  scope?: DiscardChoice['scope'],
): DiscardFacts {
  const { byPath, folderFileCounts } = staging
  const count = (state: unknown) => paths.filter((path) => byPath.get(path) === state).length
  const [keepStaged, onlyStaged] = [count('mixed'), count(true)]
  const isUnstaged = onlyStaged === 0 && (keepStaged > 0 || scope === 'unstaged')
  const kind = onlyStaged === paths.length ? 'staged' : isUnstaged ? 'unstaged' : 'all'
  const gone = paths.filter((path) => isUntracked(staging, path))
  return {
    kind,
    count: countFiles(staging, paths),
    path: paths[0] ?? '',
    uncounted: uncountedAmong(staging, paths),
    keepStaged,
    loseStaged: kind === 'staged' ? 0 : onlyStaged,
    added: paths.filter((path) => byPath.get(path) === true && staging.added.has(path)).length,
    untracked: gone.reduce(
      (sum, path) => sum + (folderFileCounts.has(path) ? (folderFileCounts.get(path) ?? 0) : 1),
      0,
    ),
  }
}
