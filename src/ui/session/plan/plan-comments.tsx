/*
 * Lets a person write, change and remove comments on passages of a plan. The editor holds its text
 * locally and hands it up on submit, or on unmount if it was left unsaved; the list shows the
 * comments it is given and reports removals. Neither stores anything itself.
 */
import { X } from 'lucide-react'
import { useEffect, useEffectEvent, useId, useRef, useState, type FormEvent } from 'react'
import { TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useUnsavedWork } from '#ui/foundation/helpers/use-unsaved-work.ts'
import { searchSkipAttribute } from '#ui/session/transcript/search/walk-text.ts'
import type { PlanNote } from './plan-notes.ts'
import styles from './plan-pane.module.css'
import type { PlanSelection } from './use-plan-comments.ts'

interface PlanCommentEditorProps {
  selection: PlanSelection
  body: string
  onSave: (body: string) => void
  onRemove: (() => void) | undefined
  onClose: () => void
}

/** The editor for a comment, below the passage that it is about. */
export function PlanCommentEditor({ selection, body, onSave, onRemove, onClose }: PlanCommentEditorProps) {
  const t = useTranslation()
  const id = useId()
  const form = useRef<HTMLFormElement>(null)
  const [text, setText] = useState(body)
  const isReady = text.trim() !== ''
  // Blank text never counts as unsaved, so emptying an existing comment and leaving keeps the
  // stored one.
  const isUnsaved = isReady && text !== body
  useUnsavedWork(isUnsaved)
  /** The comment was saved or removed, so the closing editor has nothing to save. */
  const isSettled = useRef(false)
  // An effect event reads the latest text at unmount, whereas a plain closure in the effect below
  // would still hold the text of the first render.
  const saveRest = useEffectEvent(() => {
    if (!isSettled.current && isUnsaved) onSave(text.trim())
  })
  // Whoever goes on to another passage, or closes the plan, keeps what they have written.
  useEffect(() => () => saveRest(), [])
  // `nearest` scrolls only as far as needed, and not at all when the form is already in view.
  useEffect(() => {
    form.current?.scrollIntoView({ block: 'nearest' })
  }, [])

  // Marks the editor as settled before closing it. Cancel therefore drops the draft, and a submit
  // doesn't save a second time on unmount.
  const leave = () => {
    isSettled.current = true
    onClose()
  }
  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (!isReady) return
    onSave(text.trim())
    leave()
  }
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its keys and presses are not the document's
    <form
      ref={form}
      {...{ [searchSkipAttribute]: '' }}
      className={styles.comment}
      style={{ top: selection.top }}
      onSubmit={submit}
      onPointerUp={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        // While an input method composes text, Enter and Escape belong to it.
        if (event.nativeEvent.isComposing) return
        // Escape closes without settling, unlike Cancel, so the unmount still saves what was
        // written.
        if (event.key === 'Escape') onClose()
        else if (event.key === 'Enter' && (event.metaKey || event.ctrlKey)) submit(event)
        else return
        // Only the handled keys stop here; others travel on to the handlers around the form.
        event.stopPropagation()
      }}
    >
      <blockquote>{selection.quote}</blockquote>
      <label htmlFor={id}>{t('planReview.comment.label')}</label>
      <TextArea
        id={id}
        autoFocus
        rows={3}
        value={text}
        onChange={({ currentTarget }) => setText(currentTarget.value)}
      />
      <div className={styles.commentActions}>
        {onRemove && (
          <Button
            variant="destructive-ghost"
            size="xs"
            onClick={() => {
              // Must come before the removal, or the unmounting editor would save its changed text
              // and bring the comment back.
              isSettled.current = true
              onRemove()
            }}
          >
            {t('planReview.comment.remove')}
          </Button>
        )}
        <Button variant="ghost" size="xs" onClick={leave}>
          {t('common.cancel')}
        </Button>
        <Button variant="primary" size="xs" type="submit" disabled={!isReady}>
          {t(onRemove ? 'planReview.comment.save' : 'planReview.comment.add')}
        </Button>
      </div>
    </form>
  )
}

interface PlanCommentListProps {
  comments: readonly PlanNote[]
  /**
   * Disables the remove buttons while the comments stay readable.
   */
  locked: boolean
  onRemove: (id: string) => void
}

export function PlanCommentList({ comments, locked, onRemove }: PlanCommentListProps) {
  const t = useTranslation()
  // Leaves no empty labelled list behind for screen readers.
  if (comments.length === 0) return null
  return (
    <ol aria-label={t('planReview.comments')} className={styles.comments}>
      {comments.map(({ id, quote, body }) => (
        <li key={id}>
          <span>
            <q>{quote}</q>
            {body}
          </span>
          <IconButton size="xs" label={t('planReview.comment.remove')} disabled={locked} onClick={() => onRemove(id)}>
            <X aria-hidden />
          </IconButton>
        </li>
      ))}
    </ol>
  )
}
