/*
 * Reads directory listings through the query client and sorts their entries into names of folders
 * and files. `useFolderListing` serves the root folder and `useSubfolderListings` the opened
 * folders below it; both filter through `shownEntries`, so one rule about '.git' holds at every
 * level.
 */
import { useQueries, useQuery } from '@tanstack/react-query'
import { isFolder, type DirectoryEntry, type DirectoryListing } from '#contract/requests/directories.ts'
import type { ListingEntry } from '#ui/changes/tree/model/listed-folders.ts'
import { listingQuery } from '#ui/components/directory-picker/use-directory-browser.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

/** Git's own folder is shown only to who is in it. */
export function shownEntries(folder: string, currentPath: string, entries: readonly DirectoryEntry[]) {
  // For '/work' and '/work/.git/config' this leaves '/.git/config', whose parts include '.git'. A
  // path outside the folder leaves nothing, and '.git' stays hidden.
  const inside = currentPath.startsWith(folder) ? currentPath.slice(folder.length).replaceAll('\\', '/') : ''
  const isInGit = inside.split('/').includes('.git')
  const shown = entries.filter(({ name }) => name !== '' && (name !== '.git' || isInGit))
  return {
    entries: shown,
    folders: shown.filter(isFolder).map(({ name }) => name),
    files: shown.filter((entry) => !isFolder(entry)).map(({ name }) => name),
  }
}

/** What stands in a folder, as a viewer of `currentPath` lists it. */
export function useFolderListing(folder: string, currentPath: string, enabled: boolean) {
  // While the query is disabled or pending, `listing` is undefined and the name lists are empty,
  // so callers must check `listing` to tell that from an empty folder.
  const { data: listing, ...read } = useQuery({ ...listingQuery(useBackendClient(), folder), enabled })
  return { ...read, listing, ...shownEntries(folder, currentPath, listing?.entries ?? []) }
}

const join = (root: string, folder: string) => {
  const separator = root.includes('\\') ? '\\' : '/'
  return root.replace(/[\\/]$/, '') + separator + folder.slice(0, -1).replaceAll('/', separator)
}

/** The listings of folders below a root, each named from there with a slash at its end. */
export function useSubfolderListings(
  root: string,
  currentPath: string,
  folders: readonly string[],
): ReadonlyMap<string, ListingEntry> {
  const client = useBackendClient()
  const toEntry = (path: string, data: DirectoryListing | undefined): ListingEntry['listing'] => {
    if (!data) return undefined
    const { files, folders: subfolders } = shownEntries(path, currentPath, data.entries)
    // `error` stands in when the listing has no code of its own.
    const { truncated, error, errorCode = error } = data
    return { files, folders: subfolders, symlinks: [], truncated, ...(errorCode !== undefined && { errorCode }) }
  }
  return useQueries({
    queries: folders.map((folder) => listingQuery(client, join(root, folder))),
    combine: (results) =>
      new Map(
        results.map(({ data, isError, isFetching }, index) => {
          // Results come in the order of the queries, which is that of `folders`, so the index
          // finds the name.
          const folder = folders[index]!
          const listing = toEntry(join(root, folder), data)
          return [folder, { ...(listing && { listing }), threw: isError, fetching: isFetching }]
        }),
      ),
  })
}
