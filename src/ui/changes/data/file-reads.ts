/*
 * Describes reads of a worktree's files to the query cache: ignored entries, directory listings,
 * files in untracked folders and whole file contents. Single reads go to `useQuery`; lists are
 * turned into one keyed query per item for `useManyReads`. Where `repoPath` may be missing, an
 * empty string stands in the key and `enabled` holds the read back. Both hooks for file contents
 * share `fileContentsQuery`, so equal requests meet in one cache entry.
 */
import { queryOptions, useQuery } from '@tanstack/react-query'
import type { FileContents, FileContentsRequest } from '#common/git/file-contents.ts'
import type { DirectoryListing } from '#contract/requests/directories.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { ReadOptions } from '#ui/work/git/git-reads.ts'
import { useManyReads, type FilesMeta, type ManyReads } from '#ui/work/git/many-reads.ts'

/** Listing them walks through whatever is ignored, and nobody minds a build folder that shows late. */
const ignoredFreshMs = 300_000

/**
 * An answer stays fresh for five minutes. Among git changes, the scopes `worktree-state`,
 * `ignores` and `all` name this key, while `working-tree` doesn't, so plain file writes don't
 * repeat the walk.
 */
export function useIgnoredEntries(repoPath: string | undefined, { enabled = true }: ReadOptions = {}) {
  const { git } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.gitIgnoredEntries(repoPath ?? ''),
    queryFn: () => git.listIgnoredEntries(repoPath ?? ''),
    enabled: enabled && Boolean(repoPath),
    staleTime: ignoredFreshMs,
  })
}

/** @uncalled */
export function useFolderHoldsIgnored(
  repoPath: string | undefined,
  folder: string,
  { enabled = true }: ReadOptions = {},
) {
  const { git } = useBackendClient()
  // The folder is part of the key, so two folders of one worktree are answered and grow stale
  // separately.
  return useQuery({
    queryKey: queryKeys.gitFolderHoldsIgnored(repoPath ?? '', folder),
    queryFn: () => git.folderHoldsIgnored(repoPath ?? '', folder),
    enabled: enabled && Boolean(repoPath),
    staleTime: ignoredFreshMs,
  })
}

/** What stands in ignored folders, each by its path in the worktree, with a slash. Git doesn't list their files. */
export function useIgnoredListings(repoPath: string, folders: readonly string[]): ManyReads<DirectoryListing> {
  const { app } = useBackendClient()
  return useManyReads(
    folders.map((folder) => {
      // With `/a/` and `build/` this gives `/a/build`. The last character of `folder` is cut
      // unseen, so a folder passed without its slash would lose a letter.
      const path = `${repoPath.replace(/[\\/]$/, '')}/${folder.slice(0, -1)}`
      // The key keeps the slash, so callers find a listing by the very string they passed. No git
      // scope names directory listings, hence nothing is held fresh here.
      return {
        key: folder,
        query: { queryKey: queryKeys.directoryListings(path), queryFn: () => app.listDirectory(path), staleTime: 0 },
      }
    }),
  )
}

/** The files of untracked folders that the status only counts. */
export function useFolderFiles(repoPath: string, folders: readonly string[]): ManyReads<readonly string[]> {
  const { git } = useBackendClient()
  // These queries carry no `meta.files`. `mayConcernPaths` then counts them as touched by whatever
  // path changed, which a file new to the folder needs, as no list could name it beforehand.
  return useManyReads(
    folders.map((folder) => ({
      key: folder,
      query: {
        queryKey: queryKeys.gitUntrackedFolderFiles(repoPath, folder),
        queryFn: async () => (await git.listUntrackedFolderFiles(repoPath, folder)).files,
      },
    })),
  )
}

/**
 * For a file renamed from `a` to `b`, `meta.files` is `['b', 'a']`, so a change at either path has
 * the contents read again.
 */
const fileContentsQuery = (
  { git }: Pick<BackendClient, 'git'>,
  repoPath: string | undefined,
  request: FileContentsRequest | null | undefined,
) =>
  queryOptions({
    queryKey: queryKeys.gitFileContents(repoPath ?? '', request ?? { files: [] }),
    // The assertion on `request` relies on `enabled`, which asks for a path and at least one file.
    queryFn: () => git.getFileContents(repoPath ?? '', request!),
    enabled: Boolean(repoPath && request?.files.length),
    staleTime: 0,
    meta: {
      files: request?.files.flatMap(({ path, oldPath }) => (oldPath === undefined ? [path] : [path, oldPath])) ?? [],
    } satisfies FilesMeta,
  })

/** Reads both versions of some files, whole. */
export const useFileContents = (repoPath: string | undefined, request: FileContentsRequest | null | undefined) =>
  useQuery(fileContentsQuery(useBackendClient(), repoPath, request))

/** Each answer by the place of its request in the list. */
export function useFileContentsList(
  repoPath: string | undefined,
  requests: readonly FileContentsRequest[],
): ManyReads<FileContents[]> {
  const client = useBackendClient()
  // The index only names the answer. The cache goes by the request, so reordering the list moves
  // contents to other keys without making them unknown.
  return useManyReads(
    requests.map((request, index) => ({ key: String(index), query: fileContentsQuery(client, repoPath, request) })),
  )
}
