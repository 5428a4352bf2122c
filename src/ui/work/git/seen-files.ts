import type { QueryClient } from '@tanstack/react-query'
import type { Diff } from '#common/git/diffs.ts'
import type { SeenFile, SeenFiles } from '#common/git/seen-files.ts'
import type { CommitOptions, StatusAnswer } from '#common/git/status.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'

/** The queries of working files that are on screen: the list of files, or their diffs. */
const findShown = (queryClient: QueryClient, repoPath: string) =>
  [queryKeys.gitDiffWorking(repoPath), queryKeys.gitDiffBaseRoot(repoPath)].flatMap((queryKey) =>
    queryClient.getQueryCache().findAll({ queryKey, type: 'active' }),
  )

/**
 * The versions of the working files that the page shows, sent along with whatever the person agrees to. Undefined
 * before git's status is read.
 */
export function readSeenFiles(queryClient: QueryClient, repoPath: string): SeenFiles | undefined {
  const status = queryClient.getQueryData<StatusAnswer>(queryKeys.gitStatus(repoPath))
  if (!status) return undefined
  // Only diffs on a screen count, since the cached ones may be old.
  const files = findShown(queryClient, repoPath).flatMap(({ state }) => {
    const { files: diffs = [] } = (state.data as Partial<Diff> | undefined) ?? {}
    return diffs.flatMap(({ path, id }): SeenFile[] => (id ? [{ path, working: id }] : []))
  })
  return { at: status.readAt, files }
}

/**
 * The staged files in the versions that are on screen. The list may know of a newer staged version while the page still
 * shows the earlier diff. `isEdited` tells for which files the shown version isn't the staged one.
 */
export function asShown(
  staged: readonly SeenFile[],
  isEdited: (path: string) => boolean,
  seen: SeenFiles | undefined,
): SeenFile[] {
  const shown = new Map(seen?.files?.map((file) => [file.path, file.working]))
  return staged.map((file) => {
    const working = isEdited(file.path) ? undefined : shown.get(file.path)
    return working && file.staged ? { ...file, staged: `${file.staged.split(' ', 1)[0]} ${working}` } : file
  })
}

/**
 * The staged files as the page shows them, which a commit must match. Undefined when no view shows them, as while the
 * files of an earlier commit are on screen.
 */
export function readReviewed(queryClient: QueryClient, repoPath: string): CommitOptions['expected'] {
  const queryKey = queryKeys.gitStatus(repoPath)
  const status = queryClient.getQueryCache().find<StatusAnswer>({ queryKey, type: 'active' })?.state.data
  if (!status || findShown(queryClient, repoPath).length === 0) return undefined
  const { staged, unstaged, untracked, conflicted } = status
  const edited = new Set([...unstaged.map(({ path }) => path), ...untracked, ...conflicted.map(({ path }) => path)])
  const files = staged.map((file) => ({ path: file.path, staged: file.staged }))
  return {
    stagedPaths: files.map(({ path }) => path),
    files: asShown(files, (path) => edited.has(path), readSeenFiles(queryClient, repoPath)),
  }
}
