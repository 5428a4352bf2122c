import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import { untouchedSection } from '#ui/changes/tree/model/tree-rows.ts'
import { isSameFile } from '../navigation/change-blocks.ts'

export interface FitInput {
  selection: readonly FileKey[]
  /** What the scope lists, in its order. */
  keys: readonly FileKey[]
  /** Files of the list that had another path before, by that path. */
  renamed: ReadonlyMap<string, FileKey>
  showsAllFiles: boolean
  /** The view chose it, and follows the first file of the list until the person does something. */
  autoSelected: FileKey | null
  /** The person types what files are called, so the first one changes with each letter. */
  isFiltered: boolean
  hasUnsavedEdit: (key: FileKey) => boolean
  /** The file of the comment that the person is writing. */
  commentedPath: string | undefined
}

export interface FittedSelection {
  selection: readonly FileKey[]
  autoSelected: FileKey | null
}

export const toUntouched = (key: FileKey): FileKey =>
  key.section === untouchedSection ? key : { path: key.path, section: untouchedSection }

/** What is selected once the list holds other files; the same list when nothing changes. */
export function fitSelection(input: FitInput): FittedSelection {
  const { selection, keys, renamed, showsAllFiles, autoSelected, isFiltered, hasUnsavedEdit, commentedPath } = input
  const [first] = keys
  const followed =
    autoSelected && selection.length === 1 && isSameFile(selection[0]!, autoSelected) ? autoSelected : null
  if (followed && !hasUnsavedEdit(followed) && followed.path !== commentedPath) {
    const next = isFiltered ? followed : first
    if (next && isSameFile(next, followed) && keys.some((key) => isSameFile(key, followed))) {
      return { selection, autoSelected: followed }
    }
    if (next && !isFiltered) return { selection: [next], autoSelected: next }
  }
  /** In another list than before, the person has chosen what they see. */
  const isSameList = ({ section }: FileKey) => !first || section === first.section || section === untouchedSection
  const listed = new Map(keys.map((key) => [key.path, key]))
  const chosen = new Set(selection.map(({ path }) => path))
  const kept = selection.flatMap((key) => {
    const moved = renamed.get(key.path)
    // Files that gain changes move to their place among them, and those that lose them are unchanged ones.
    const changed = listed.get(key.path) ?? (moved && !chosen.has(moved.path) ? moved : undefined)
    if (changed) return [isSameFile(changed, key) ? key : changed]
    const staysInSight = showsAllFiles || (key.path === commentedPath && isSameList(key))
    return staysInSight ? [toUntouched(key)] : []
  })
  const isSame = kept.length === selection.length && kept.every((key, index) => key === selection[index])
  if (isSame && kept.length > 0) return { selection, autoSelected: null }
  if (kept.length > 0) return { selection: kept, autoSelected: null }
  if (!first) return { selection: selection.length === 0 ? selection : [], autoSelected: null }
  return { selection: [first], autoSelected: first }
}
