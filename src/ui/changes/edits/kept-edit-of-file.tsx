import { useEffect, useEffectEvent } from 'react'
import type { EditController } from './edit-controller.ts'
import { KeptEditBar } from './kept-edits-bar.tsx'
import { discardKeptEdit, keptEditsOf, useKeptEdits } from './kept-edits.ts'

interface KeptEditOfFileProps {
  /** The worktree's path. */
  root: string
  path: string
  /** Names the file in `edits`. */
  itemId: string
  edits: EditController
  /** Absent until the view knows. */
  isEditable: boolean | undefined
  /** Absent where no other view hands its edits over. */
  onCarryRefused: (() => void) | undefined
}

/** Goes on with what was typed into a file, or offers to. */
export function KeptEditOfFile({ root, path, itemId, edits, isEditable, onCarryRefused }: KeptEditOfFileProps) {
  const kept = keptEditsOf(root)
  const edit = useKeptEdits(kept).findLast((each) => each.path === path)
  const resume = () => {
    const taken = kept.take(path)
    if (taken) edits.resume(itemId, taken)
  }
  const takeOver = useEffectEvent(() => {
    if (isEditable) resume()
    else if (onCarryRefused) onCarryRefused()
    else kept.setAside(path)
  })
  const isCarried = edit?.isCarried === true
  useEffect(() => {
    if (isCarried && isEditable !== undefined) takeOver()
  }, [isCarried, isEditable])
  if (!edit || isCarried || isEditable === undefined) return null
  return <KeptEditBar edit={edit} onResume={isEditable ? resume : null} onDiscard={() => discardKeptEdit(kept, path)} />
}
