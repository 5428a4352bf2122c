import type { QueryClient } from '@tanstack/react-query'
import type { Diff } from '#common/git/diffs.ts'
import type { SeenFile, SeenFiles } from '#common/git/seen-files.ts'
import type { CommitOptions, StatusAnswer } from '#common/git/status.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'

/** What is on a screen of the working files: their list, or their lines. */
const findShown = (queryClient: QueryClient, repoPath: string) =>
  [queryKeys.gitDiffWorking(repoPath), queryKeys.gitDiffBaseRoot(repoPath)].flatMap((queryKey) =>
    queryClient.getQueryCache().findAll({ queryKey, type: 'active' }),
  )

/** What the page shows of the working files, for whoever agrees to something now. Undefined before git's status is read. */
export function readSeenFiles(queryClient: QueryClient, repoPath: string): SeenFiles | undefined {
  const status = queryClient.getQueryData<StatusAnswer>(queryKeys.gitStatus(repoPath))
  if (!status) return undefined
  // What is on no screen may be old.
  const files = findShown(queryClient, repoPath).flatMap(({ state }) => {
    const { files: diffs = [] } = (state.data as Partial<Diff> | undefined) ?? {}
    return diffs.flatMap(({ path, id }): SeenFile[] => (id ? [{ path, working: id }] : []))
  })
  return { at: status.readAt, files }
}

/**
 * The staged files as they are shown. The list may know already that one was staged again, and its lines are still those of
 * before. `isEdited`: what is shown of it isn't what is staged.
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

/** What a commit would have, as the page shows it. Undefined where that is on no screen, as beside the files of a commit. */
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
