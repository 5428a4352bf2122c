import { isPlaceholderDiff } from '../code/patch/file-diffs.ts'
import type { ViewerItem } from '../code/viewer-item.ts'

/** What a view knows of its files. */
export interface EditableView {
  editing: boolean
  /** Its files are those of the disk, not of a commit or of the index. */
  isWorkingCopy: boolean
  /** Of items that stand for a file under another id than its path. */
  pathsByItem: ReadonlyMap<string, string>
  /** Whole files that are shown only to be read. */
  excludedFiles: ReadonlySet<string>
  readOnlyItems: ReadonlySet<string>
}

/** The file that an edit of this item writes; nothing when it can't be edited. */
export function findEditTarget(item: ViewerItem, view: EditableView): string | undefined {
  if (!view.editing || (item.type === 'diff' && isPlaceholderDiff(item.fileDiff))) return undefined
  const recorded = view.pathsByItem.get(item.id)
  if (recorded !== undefined) return item.type === 'file' && view.excludedFiles.has(item.id) ? undefined : recorded
  if (!view.isWorkingCopy || view.readOnlyItems.has(item.id)) return undefined
  if (item.type === 'diff' && (item.fileDiff.type === 'deleted' || item.fileDiff.type === 'rename-pure'))
    return undefined
  return item.id
}
