/*
 * Turns the catalogue's repositories and folders into one kind of item, and arranges these for a
 * search field. `locationItems` builds the sorted list, `suggestLocations` picks the recently used
 * keys, and `locationRows` or `locationSections` combine both with the query. An empty query gives
 * suggested places before the rest, plain text searches names and paths, and text that looks like
 * a path matches by its beginning and adds rows for opening or browsing. The functions hold no
 * state, so the caller computes the ranking and passes it in.
 */
import type { FsResourceRecord, RepoRecord } from '#common/repositories/catalog.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { parentPath } from '#ui/components/directory-picker/picker-paths.ts'
import { matchesSearch } from '#ui/components/surfaces/command-list.tsx'

/** A place that a task can work in. */
export type LocationItem = { key: string; name: string; path: string; lastActivityAt: string } & (
  | { kind: 'repo'; repo: RepoRecord }
  | { kind: 'folder'; resourceId: string }
)

export type LocationRow =
  | { kind: 'item'; item: LocationItem }
  | { kind: 'header'; key: `header:${string}`; label: LocationLabel; count?: number }
  | PathRow

export interface PathRow {
  /**
   * Also the prefix of `key`. For the text `/srv/app/` both rows carry the path `/srv/app`, and
   * only the prefix keeps their keys apart.
   */
  kind: 'openPath' | 'browseFrom'
  key: string
  path: string
}

export type LocationLabel = 'suggested' | 'everythingElse'

/**
 * `label` and `count` are left out where the list isn't divided, so such a section shows no
 * heading.
 */
export interface LocationSection {
  key: 'all' | 'suggested' | 'rest' | 'matches'
  label?: LocationLabel
  count?: number
  items: LocationItem[]
}

export interface LocationRanking {
  /** The keys of the suggested places. */
  suggested: ReadonlySet<string>
  /** The home folder of the machine, once it is known. */
  home: string | undefined
}

/**
 * The name is passed in because a repository may be displayed under another one than its own. The
 * `repo:` prefix keeps its key from colliding with that of a folder with the same id.
 */
export const repoItem = (repo: RepoRecord, name: string): LocationItem => ({
  kind: 'repo',
  key: `repo:${repo.id}`,
  name,
  path: repo.path,
  lastActivityAt: repo.lastActivityAt,
  repo,
})

export const folderItem = ({ id, name, path, lastActivityAt }: FsResourceRecord): LocationItem => ({
  kind: 'folder',
  key: `folder:${id}`,
  name,
  path,
  lastActivityAt,
  resourceId: id,
})

/** Everything of the catalogue that a task can work in, by name. */
export function locationItems(
  repos: readonly RepoRecord[],
  resources: readonly FsResourceRecord[],
): readonly LocationItem[] {
  const names = repoDisplayNames(repos)
  // Folders owned by a task are left out, as are resources of another kind.
  const folders = resources.filter(({ kind, ownerTaskId }) => kind === 'folder' && ownerTaskId === null)
  return [...repos.map((repo) => repoItem(repo, names.get(repo.id) ?? repo.name)), ...folders.map(folderItem)].toSorted(
    (one, other) => one.name.localeCompare(other.name) || one.path.localeCompare(other.path),
  )
}

/** A list that is this short needs no selection of what somebody probably looks for. */
const shortList = 8
const maxSuggested = 5

/** Where somebody has worked last. */
export function suggestLocations(items: readonly LocationItem[]): ReadonlySet<string> {
  // With 8 places nothing is suggested; with 9, up to 5 are.
  if (items.length <= shortList) return new Set()
  // An empty string stands for no recorded activity, so fewer than 5 may remain, or none.
  const used = items.filter(({ lastActivityAt }) => lastActivityAt !== '')
  return new Set(
    used
      .toSorted(byActivity)
      .slice(0, maxSuggested)
      .map(({ key }) => key),
  )
}

/**
 * Newest first, then by name. The times are compared as text, which gives the right order only if
 * they are all written in one format that sorts by time.
 */
const byActivity = (one: LocationItem, other: LocationItem) =>
  other.lastActivityAt.localeCompare(one.lastActivityAt) || one.name.localeCompare(other.name)

/**
 * Accepts `~`, `~/x`, `/x`, `\x` and `C:\x`. `~bob`, `C:` and `src/app` are searched as plain
 * text.
 */
const isPathText = (text: string) => /^(?:~(?=$|[\\/])|[\\/]|[a-z]:[\\/])/i.test(text)

/** The path that somebody means, written as the machine does. */
export function normaliseTypedPath(text: string, home: string | undefined): string {
  const path = home === undefined ? text : text.replace(/^~(?=$|[\\/])/, home)
  // Noted before runs of separators are collapsed, since that would cut the two leading
  // backslashes of a network share to one. `\\nas\\data\` becomes `\nas\data\`, then loses its end
  // and gets one backslash back: `\\nas\data`.
  const isShare = path.startsWith('\\\\')
  const single = path.replace(/[\\/]{2,}/g, ([first]) => first!)
  // The lookbehind spares roots: `/srv/app/` loses its last slash, but `/` and `C:\` stay whole.
  return `${isShare ? '\\' : ''}${single.replace(/(?<=[^\\/:])[\\/]+$/, '')}`
}

/**
 * Compares text and not whole folder names, so `/srv/ap` already finds `/srv/app`.
 */
const startsWith = (path: string, start: string) => path.toLowerCase().startsWith(start.toLowerCase())

/**
 * The suggested part is sorted by activity, while the rest keeps the order in which it came.
 */
function split(items: readonly LocationItem[], { suggested }: LocationRanking) {
  const isSuggested = ({ key }: LocationItem) => suggested.has(key)
  return {
    first: items.filter(isSuggested).toSorted(byActivity),
    rest: items.filter((item) => !isSuggested(item)),
  }
}

/** What a search finds: places, and ways to a path that none of them has. */
export function locationRows(items: readonly LocationItem[], query: string, ranking: LocationRanking): LocationRow[] {
  const text = query.trim()
  const toRow = (item: LocationItem): LocationRow => ({ kind: 'item', item })
  if (text === '') {
    const { first, rest } = split(items, ranking)
    // Headings would divide nothing if one part is empty, so the rows stand alone.
    if (first.length === 0 || rest.length === 0) return [...first, ...rest].map(toRow)
    return [
      { kind: 'header', key: 'header:suggested', label: 'suggested' },
      ...first.map(toRow),
      { kind: 'header', key: 'header:rest', label: 'everythingElse', count: rest.length },
      ...rest.map(toRow),
    ]
  }
  if (!isPathText(text)) {
    const isFound = ({ name, path }: LocationItem) => matchesSearch(`${name} ${path}`, text)
    return items.filter(isFound).toSorted(byActivity).map(toRow)
  }
  const path = normaliseTypedPath(text, ranking.home)
  // Looks at the typed text because `path` has lost its last separator. `/srv/app/` browses from
  // `/srv/app` itself, `/srv/ap` from its parent. Without a parent there is no row for browsing.
  const folder = /[\\/]$/.test(text) ? path : parentPath(path)
  return [
    ...items
      .filter((item) => startsWith(item.path, path))
      .toSorted(byActivity)
      .map(toRow),
    { kind: 'openPath', key: `openPath:${path}`, path },
    ...(folder === undefined ? [] : [{ kind: 'browseFrom', key: `browseFrom:${folder}`, path: folder } as const]),
  ]
}

/** Divides the places into sections, for a list that keeps what is picked at its top. */
export function locationSections(
  items: readonly LocationItem[],
  query: string,
  ranking: LocationRanking,
  pickedKeys: readonly string[],
): { sections: LocationSection[]; pathRows: PathRow[] } {
  const pickedFirst = (found: readonly LocationItem[]) => {
    // Follows the order of `pickedKeys`, not that of the list. A picked place that the search
    // didn't find is dropped here, so a query hides it.
    const picked = pickedKeys.flatMap((key) => found.find((item) => item.key === key) ?? [])
    return { picked, others: found.filter((item) => !picked.includes(item)) }
  }
  if (query.trim() === '') {
    const { picked, others } = pickedFirst(items)
    // Split after the picked ones are taken out, so no place appears twice. Of 12 places with 5
    // suggested and one other picked, 6 stand at the top and 6 in the rest.
    const { first, rest } = split(others, ranking)
    const top = [...picked, ...first]
    if (top.length === 0 || rest.length === 0) {
      const all = top.length > 0 ? top : rest
      return { sections: all.length > 0 ? [{ key: 'all', items: all }] : [], pathRows: [] }
    }
    return {
      sections: [
        { key: 'suggested', label: 'suggested', items: top },
        { key: 'rest', label: 'everythingElse', count: rest.length, items: rest },
      ],
      pathRows: [],
    }
  }
  // The query isn't empty here, so no headers come back, only items and path rows.
  const rows = locationRows(items, query, ranking)
  const { picked, others } = pickedFirst(rows.flatMap((row) => (row.kind === 'item' ? row.item : [])))
  const found = [...picked, ...others]
  return {
    sections: found.length > 0 ? [{ key: 'matches', items: found }] : [],
    pathRows: rows.flatMap((row) => (row.kind === 'openPath' || row.kind === 'browseFrom' ? row : [])),
  }
}
