/*
 * Merges the reads of a worktree into one model for the tree of all files: tracked levels,
 * changes, untracked folders and ignored entries. The folders that are open decide which levels
 * and ignored listings are read, and a tracked folder not loaded yet holds back what is known
 * below it. Text in the filter replaces all this with the files a search finds, without folders.
 * Error and `retry` belong to whichever of the two is in use.
 */
import { useMemo } from 'react'
import type { DiffSummaryFile } from '#common/git/diffs.ts'
import { entryKinds, isFolder } from '#contract/requests/directories.ts'
import { useIgnoredEntries, useIgnoredListings } from '#ui/changes/data/file-reads.ts'
import type { ScopeFiles } from '#ui/changes/data/scope-files.ts'
import { useTrackedFilter, useTrackedLevels, type FilterState } from '#ui/changes/data/tracked-reads.ts'
import type { FolderFacts, UntrackedFolderRecord } from '#ui/changes/tree/model/build-tree.ts'
import { expandListedFolders, type FolderListing, type ListingEntry } from '#ui/changes/tree/model/listed-folders.ts'
import { foldersAbove } from '#ui/changes/tree/model/path-order.ts'
import { createPathFilter, orderRows, untouchedSection } from '#ui/changes/tree/model/tree-rows.ts'
import type { FolderExpansion } from '#ui/changes/tree/view/folder-expansion.ts'
import type { TreeFile } from '#ui/changes/tree/view/tree-file.ts'

export interface AllFiles {
  files: readonly TreeFile[]
  folders: readonly FolderFacts[]
  /** How many ignored files are listed, when there are more. */
  ignoredLimit: number | null
  /** The filter of the search, while there is one. */
  search: FilterState | undefined
  /** The root isn't read yet. */
  isPending: boolean
  /** Why the root, or what is searched for, can't be read. */
  error: Error | null
  retry: () => void
}

interface AllFilesInput {
  worktreePath: string
  /** What has changed, with the files of untracked folders that are shown. */
  scope: ScopeFiles
  untracked: readonly UntrackedFolderRecord[]
  filter: string
  expansion: FolderExpansion
}

/**
 * One shared array, because a new one on each render would make the memos below run again while
 * there is no summary.
 */
const noFiles: readonly DiffSummaryFile[] = []
/** A build can leave tens of thousands beside each other. */
const mostIgnored = 1000

/**
 * All files of a worktree, folder by folder as they are opened. Ignored ones stand among them, muted. A search looks through
 * those that git tracks, and those that have changed.
 */
export function useAllFiles({ worktreePath, scope, untracked, filter, expansion }: AllFilesInput): AllFiles {
  const changed = scope.summary?.files ?? noFiles
  // The root is the empty path and is read in any case. Choices of `src/` open and `lib/` closed
  // give ['', 'src/'].
  const opened = useMemo(
    () => ['', ...[...expansion.choices].flatMap(([folder, isOpen]) => (isOpen ? [folder] : []))],
    [expansion.choices],
  )
  const { loaded: levels, failed, pending, error, retry } = useTrackedLevels(worktreePath, opened)
  const { data: ignored } = useIgnoredEntries(worktreePath)
  // Only opened folders at or below an ignored one are listed this way. With `build/` ignored,
  // opening `build/out/` counts and opening `src/` doesn't.
  const ignoredFolders = useMemo(() => {
    const known = ignored?.filter((path) => path.endsWith('/')) ?? []
    return opened.filter((folder) => known.some((top) => folder.startsWith(top)))
  }, [ignored, opened])
  const listings = useIgnoredListings(worktreePath, ignoredFolders)

  const passes = useMemo(() => createPathFilter(filter), [filter])
  const isSearching = filter.trim() !== ''
  const matchingChanges = useMemo(
    () => (isSearching ? changed.filter(({ path, status }) => status !== 'deleted' && passes(path)) : noFiles),
    [isSearching, changed, passes],
  )
  const found = useTrackedFilter(worktreePath, filter)
  // Matching changes that the search of tracked files didn't return, such as new files. They are
  // added to its numbers at the end: 5 found and 2 extra make 7. Until there is an answer the list
  // stays empty.
  const extra = matchingChanges.filter(({ path }) => found.answer && !found.answer.paths.includes(path))

  const model = useMemo(() => {
    const byPath = new Map(changed.map((file) => [file.path, file]))
    const toFiles = (paths: Iterable<string>) =>
      orderRows({ mode: 'all-files', passes: () => true }, scope.keys, [...paths]).map((key): TreeFile => {
        // An unchanged file isn't in the map, so its status and line counts stay undefined.
        const { status, oldPath, additions, deletions } = byPath.get(key.path) ?? {}
        return { key, status, oldPath, additions, deletions }
      })
    if (isSearching) {
      // A changed file can be among the tracked matches as well; the Set keeps it from being
      // listed twice.
      const paths = new Set([...(found.answer?.paths ?? []), ...matchingChanges.map(({ path }) => path)])
      return { files: toFiles(paths), folders: [] }
    }
    const paths = new Set<string>()
    const folders: FolderFacts[] = []
    /** Tracked folders that nobody has opened hold more than what is known of them. */
    const closed = new Set<string>()
    for (const [folder, level] of levels) {
      // Folder paths bring their own slash: `src/` and `a.ts` make `src/a.ts`, and the root adds
      // nothing.
      for (const name of level.files) paths.add(`${folder}${name}`)
      for (const { path } of level.folders) {
        // A loaded folder has its own turn in the outer loop, which adds its files, so it needs no
        // entry to load it on demand.
        if (levels.has(path)) continue
        const state = failed.includes(path) ? 'failed' : pending.includes(path) ? 'loading' : 'unloaded'
        closed.add(path)
        folders.push({ path, onDemand: { state, joins: true } })
      }
    }
    // Usable only after the loop above, once `closed` is complete. With `src/` closed, a change at
    // `src/ui/a.ts` waits until the folder is opened.
    const isHidden = (path: string) => foldersAbove(path).some((folder) => closed.has(folder))
    for (const { path } of changed) if (!isHidden(path)) paths.add(path)

    for (const folder of untracked) if (!isHidden(folder.path)) folders.push({ path: folder.path, untracked: folder })

    // Hidden entries go before the cut, so they take none of the 1000 places.
    const entries = (ignored ?? []).filter((path) => !isHidden(path)).slice(0, mostIgnored)
    const expanded = expandListedFolders(entries, toListings(listings))
    const links = new Set(expanded.symlinks)
    // Paths that are already listed win, so an ignored file that has changed keeps its status and
    // isn't repeated as muted.
    const ignoredFiles = [...expanded.paths, ...links]
      .filter((path) => !paths.has(path))
      .map((path): TreeFile => ({
        key: { path, section: untouchedSection },
        tone: 'muted',
        isSymlink: links.has(path),
      }))
    // Optional fields are left out rather than set to undefined. `cutOffCount` is compared with
    // undefined because a 0 has to get through.
    for (const { path, state, retrying, outcome, cutOffCount } of expanded.folders) {
      folders.push({
        path,
        onDemand: { state, joins: false, tone: 'muted', ...(retrying && { retrying }) },
        ...(outcome && { outcome: { outcome, ...(cutOffCount !== undefined && { cutOffCount }) } }),
      })
    }
    return { files: [...toFiles(paths), ...ignoredFiles], folders }
  }, [
    changed,
    scope.keys,
    isSearching,
    found.answer,
    matchingChanges,
    levels,
    failed,
    pending,
    ignored,
    listings,
    untracked,
  ])

  // Only a failure of the root is reported as the error of the whole list; a folder further down
  // carries its own failed state in the model. The root is pending while it is neither loaded nor
  // failed.
  return {
    ...model,
    search: found.state && {
      ...found.state,
      total: found.state.total + extra.length,
      shown: found.state.shown + extra.length,
    },
    ignoredLimit: !isSearching && (ignored?.length ?? 0) > mostIgnored ? mostIgnored : null,
    isPending: !levels.has('') && !failed.includes(''),
    error: isSearching ? found.error : failed.includes('') ? error : null,
    retry: isSearching ? found.retry : retry,
  }
}

type Listings = ReturnType<typeof useIgnoredListings>

/**
 * Later entries replace earlier ones for the same folder: a listing that has loaded wins over a
 * failure, and a failure over a read under way.
 */
function toListings({ loaded, failed, pending }: Listings): ReadonlyMap<string, ListingEntry> {
  const entries = new Map<string, ListingEntry>()
  for (const folder of pending) entries.set(folder, { fetching: true })
  for (const folder of failed) entries.set(folder, { threw: true })
  for (const [folder, { entries: found, truncated, errorCode }] of loaded) {
    // The type is a set of bits, so an entry can be a folder and a link at once. Such entries go
    // to `symlinks` and not to `folders`, while a link that is no folder stays among the files.
    const isLink = (type: number) => (type & entryKinds.symbolicLink) !== 0
    const named = (wanted: (entry: (typeof found)[number]) => boolean) => found.filter(wanted).map(({ name }) => name)
    const listing: FolderListing = {
      files: named((entry) => !isFolder(entry)),
      folders: named((entry) => isFolder(entry) && !isLink(entry.type)),
      symlinks: named((entry) => isFolder(entry) && isLink(entry.type)),
      truncated,
      ...(errorCode !== undefined && { errorCode }),
    }
    entries.set(folder, { listing })
  }
  return entries
}
