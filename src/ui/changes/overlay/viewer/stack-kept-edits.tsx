import { useEffect, useState } from 'react'
import type { FullTexts } from '#ui/changes/code/patch/full-texts.ts'
import type { ViewerItem } from '#ui/changes/code/viewer-item.ts'
import type { EditController } from '#ui/changes/edits/edit-controller.ts'
import { KeptEditOfFile } from '#ui/changes/edits/kept-edit-of-file.tsx'
import { keptEditsOf, useKeptEdits } from '#ui/changes/edits/kept-edits.ts'

interface StackKeptEditsProps {
  repoPath: string
  /** The files that are shown. */
  items: readonly ViewerItem[]
  edits: EditController
  texts: FullTexts
  /** Whether the file has lines here that can be edited; absent until it is read. */
  hasEditableLines: (path: string) => boolean | undefined
  onCarryRefused: (path: string) => void
}

/** What was typed into these files before they left a view. */
export function StackKeptEdits({ repoPath, items, hasEditableLines, onCarryRefused, ...view }: StackKeptEditsProps) {
  const kept = new Set(useKeptEdits(keptEditsOf(repoPath)).map(({ path }) => path))
  return items
    .filter(({ id }) => kept.has(id))
    .map((item) => (
      <StackKeptEdit
        key={item.id}
        {...view}
        repoPath={repoPath}
        item={item}
        hasLines={hasEditableLines(item.id)}
        onCarryRefused={() => onCarryRefused(item.id)}
      />
    ))
}

interface StackKeptEditProps extends Pick<StackKeptEditsProps, 'repoPath' | 'edits' | 'texts'> {
  item: ViewerItem
  hasLines: boolean | undefined
  onCarryRefused: () => void
}

/** An editor needs all of a text, which may be too long to be read. */
function StackKeptEdit({ repoPath, edits, texts, item, hasLines, onCarryRefused }: StackKeptEditProps) {
  const [whole, setWhole] = useState<{ item: ViewerItem; isThere: boolean }>()
  useEffect(() => {
    if (!hasLines) return
    let isOver = false
    void texts.ensureStored(item).then((isThere) => isOver || setWhole({ item, isThere }))
    return () => {
      isOver = true
    }
  }, [texts, item, hasLines])
  const isWhole = whole?.item === item ? whole.isThere : undefined
  return (
    <KeptEditOfFile
      root={repoPath}
      path={item.id}
      itemId={item.id}
      edits={edits}
      isEditable={hasLines ? isWhole : hasLines}
      onCarryRefused={onCarryRefused}
    />
  )
}
