import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'

export type TreeMode = 'changed' | 'all-files'

/** The section of files that have no change in the scope. */
export const untouchedSection = 'untouched'

export type PathFilter = (path: string) => boolean

/** Matches a part of the path, in any case. Blanks around the text don't count. */
export function createPathFilter(typed: string): PathFilter {
  const wanted = typed.trim().toLowerCase()
  return wanted === '' ? () => true : (path) => path.toLowerCase().includes(wanted)
}

const untouched = (path: string): FileKey => ({ path, section: untouchedSection })

/**
 * The files to show, in order. Changed files follow the order of `paths`, and those that it lacks come last; `all-files`
 * shows the `paths` themselves, and changed files among them keep their own rows.
 */
export function orderRows(
  { mode, passes }: { mode: TreeMode; passes: PathFilter },
  changed: readonly FileKey[],
  paths: readonly string[] = [],
): FileKey[] {
  if (mode === 'all-files') {
    const known = new Map(changed.map((key) => [key.path, key]))
    return paths.filter(passes).map((path) => known.get(path) ?? untouched(path))
  }
  const shown = changed.filter(({ path }) => passes(path))
  if (paths.length === 0) return shown
  const places = new Map(paths.map((path, place) => [path, place]))
  const ranks = new Map(changed.map((key, index) => [key, places.get(key.path) ?? paths.length + index]))
  return shown.toSorted((one, other) => ranks.get(one)! - ranks.get(other)!)
}

/** What is selected once the rows have changed: the same files, or else the first changed one. */
export function resolveSelection(selected: readonly FileKey[], rows: readonly FileKey[]): readonly FileKey[] {
  if (rows.length === 0) return selected
  const byPath = Map.groupBy(rows, ({ path }) => path)
  const kept = new Set(
    selected.flatMap(({ path, section }) => {
      const candidates = byPath.get(path) ?? []
      return candidates.find((row) => row.section === section) ?? candidates.slice(0, 1)
    }),
  )
  if (kept.size > 0) return [...kept]
  return [rows.find(({ section }) => section !== untouchedSection) ?? rows[0]!]
}
