import type { SeenFile } from '#common/git/seen-files.ts'
import type { ConflictedFile, WorkingTreeStatus } from '#common/git/status.ts'
import { foldersAbove } from '#ui/changes/tree/model/path-order.ts'

/** `mixed`: some of its changes are staged. */
export type StageState = boolean | 'mixed'

export interface StagingModel {
  byPath: ReadonlyMap<string, StageState>
  stagedCount: number
  /** With the files inside listed folders. */
  total: number
  /** Untracked folders whose files git doesn't list. */
  folderPaths: ReadonlySet<string>
  /** Null when uncounted. */
  folderFileCounts: ReadonlyMap<string, number | null>
  uncountedFolders: readonly string[]
  hiddenFileCount: number
  conflicted: ReadonlyMap<string, ConflictedFile>
  untracked: ReadonlySet<string>
  /** The staged files as they are in the index. */
  staged: readonly SeenFile[]
  /** Staged files that the last commit lacks. */
  added: ReadonlySet<string>
}

type StatusFiles = Pick<WorkingTreeStatus, 'staged' | 'unstaged' | 'untracked' | 'untrackedFolders' | 'conflicted'>

const nothing: StatusFiles = { staged: [], unstaged: [], untracked: [], untrackedFolders: [], conflicted: [] }

export function buildStagingModel(status: StatusFiles | undefined): StagingModel {
  const { staged, unstaged, untracked, untrackedFolders, conflicted } = status ?? nothing
  const pathsOf = (files: readonly { path: string }[]) => files.map(({ path }) => path)
  const inIndex = new Set(pathsOf(staged))
  const pending = new Set([...pathsOf(unstaged), ...untracked, ...pathsOf(conflicted)])
  const byPath = new Map<string, StageState>()
  for (const path of inIndex.union(pending)) {
    byPath.set(path, inIndex.has(path) ? (pending.has(path) ? 'mixed' : true) : false)
  }
  const folderPaths = new Set(pathsOf(untrackedFolders))
  for (const path of folderPaths) byPath.set(path, false)
  const hiddenFileCount = untrackedFolders.reduce((sum, { fileCount }) => sum + (fileCount ?? 0), 0)
  return {
    byPath,
    stagedCount: inIndex.size,
    total: byPath.size - folderPaths.size + hiddenFileCount,
    folderPaths,
    folderFileCounts: new Map(untrackedFolders.map(({ path, fileCount }) => [path, fileCount])),
    uncountedFolders: untrackedFolders.filter(({ fileCount }) => fileCount === null).map(({ path }) => path),
    hiddenFileCount,
    conflicted: new Map(conflicted.map((file) => [file.path, file])),
    untracked: new Set([...untracked, ...folderPaths]),
    staged: staged.map((file) => ({ path: file.path, staged: file.staged })),
    added: new Set(pathsOf(staged.filter((file) => file.status === 'added' || file.status === 'copied'))),
  }
}

export function narrowStaging(model: StagingModel, isShown: (path: string) => boolean): StagingModel {
  const byPath = new Map([...model.byPath].filter(([path]) => isShown(path)))
  const folderPaths = new Set([...model.folderPaths].filter((path) => byPath.has(path)))
  const hiddenFileCount = [...folderPaths].reduce((sum, path) => sum + (model.folderFileCounts.get(path) ?? 0), 0)
  return {
    ...model,
    byPath,
    folderPaths,
    hiddenFileCount,
    stagedCount: [...byPath.values()].filter((state) => state !== false).length,
    total: byPath.size - folderPaths.size + hiddenFileCount,
  }
}

/** How a row stands to the index. */
export interface RowStageState {
  /** What staging the row would stage. */
  paths: readonly string[]
  checked: StageState
  /** Some of them have changes that aren't staged. */
  partly: boolean
  /** Something is being done to one of them. */
  busy: boolean
}

const nothingToStage: RowStageState = { paths: [], checked: false, partly: false, busy: false }

/**
 * Answers for files, and for folders by their path with a slash. Every folder is summed up once, so that thousands of rows
 * cost no more than the files do.
 */
export function createStageStates(model: StagingModel, busy: ReadonlySet<string>): (path: string) => RowStageState {
  const { byPath, folderPaths } = model
  interface Sums {
    paths: string[]
    staged: number
    unstaged: number
    busy: boolean
  }
  let folders: Map<string, Sums> | undefined
  function sumUp() {
    const sums = new Map<string, Sums>()
    for (const [path, state] of byPath) {
      const isBusy = busy.has(path)
      // An untracked folder stands for itself too.
      for (let at = path.indexOf('/'); at >= 0; at = path.indexOf('/', at + 1)) {
        const folder = path.slice(0, at + 1)
        const sum = sums.get(folder) ?? { paths: [], staged: 0, unstaged: 0, busy: false }
        sums.set(folder, sum)
        sum.paths.push(path)
        if (state !== false) sum.staged++
        if (state !== true) sum.unstaged++
        sum.busy ||= isBusy
      }
    }
    return sums
  }
  return (path) => {
    const state = byPath.get(path)
    if (state !== undefined && !folderPaths.has(path)) {
      return { paths: [path], checked: state, partly: state === 'mixed', busy: busy.has(path) }
    }
    if (!folderPaths.has(path) && isUntracked(model, path)) {
      return { paths: [path], checked: false, partly: false, busy: busy.has(path) }
    }
    if (!path.endsWith('/')) return nothingToStage
    const sum = (folders ??= sumUp()).get(path)
    if (!sum) return nothingToStage
    const { staged, unstaged } = sum
    const checked = unstaged === 0 ? true : staged === 0 ? false : 'mixed'
    return { paths: sum.paths, checked, partly: checked === 'mixed', busy: sum.busy }
  }
}

/** Whether git doesn't know a file, also one that only the listing of its untracked folder names. */
export const isUntracked = ({ untracked, folderPaths }: StagingModel, path: string): boolean =>
  untracked.has(path) || (folderPaths.size > 0 && foldersAbove(path).some((folder) => folderPaths.has(folder)))

/** How many files an action on these paths concerns. */
export function countFiles({ folderPaths, folderFileCounts, total }: StagingModel, paths?: readonly string[]): number {
  if (!paths) return total
  return paths.reduce((sum, path) => sum + (folderPaths.has(path) ? (folderFileCounts.get(path) ?? 1) : 1), 0)
}

export const uncountedAmong = ({ uncountedFolders }: StagingModel, paths?: readonly string[]): readonly string[] =>
  paths ? uncountedFolders.filter((folder) => paths.includes(folder)) : uncountedFolders
