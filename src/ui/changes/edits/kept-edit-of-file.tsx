import { useEffect, useEffectEvent } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { EditController } from './edit-controller.ts'
import { KeptEditBar } from './kept-edits-bar.tsx'
import { keptEditsOf, useKeptEdits, type KeptEdits } from './kept-edits.ts'

interface KeptEditOfFileProps {
  /** Of the worktree. */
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
  const t = useTranslation()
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
  return (
    <KeptEditBar edit={edit} onResume={isEditable ? resume : null} onDiscard={() => discardKeptEdit(t, kept, path)} />
  )
}

/** The person lets go of what they typed, and can take it back. */
function discardKeptEdit(t: Translator, kept: KeptEdits, path: string) {
  const edit = kept.take(path)
  if (!edit) return
  toast.info({
    title: t('fileViewer.draftDiscarded'),
    message: path,
    actions: [
      {
        label: t('common.undo'),
        effect: 'in-place',
        onClick: () => kept.keep(edit),
      },
    ],
  })
}
