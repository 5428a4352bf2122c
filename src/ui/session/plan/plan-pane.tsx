/*
 * Renders the plan either as marked-up text that takes comments or as a plain text editor, and
 * turns the edits and comments into one prompt for the agent. The notes live in a store keyed by
 * session id, not in component state, so closing the pane doesn't clear them. Edits and comments
 * are written through `change`, which merges them into the stored notes, and a successful send
 * removes the entry. `presented` is the plan text the notes were made on, while `plan` is the
 * latest one, so a newer plan is announced and doesn't replace the text under existing notes.
 */
import { useMutation } from '@tanstack/react-query'
import { Eye, Pencil, Undo2, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { MessageMarkdown } from '#ui/session/transcript/rows/content/message-markdown.tsx'
import { takesPrompts } from '#ui/session/view/cards/facts-of-session.ts'
import { PlanCommentEditor, PlanCommentList } from './plan-comments.tsx'
import { readPlanNotes, usePlanNotes, writePlanNotes, type PlanNote, type PlanNotes } from './plan-notes.ts'
import styles from './plan-pane.module.css'
import { formatPlanChangeRequest } from './plan-request.ts'
import { usePlanComments } from './use-plan-comments.ts'
import { useRequestPlanChanges } from './use-request-plan-changes.ts'

interface PlanPaneProps {
  session: SessionRecord
  /** The agent's latest plan. */
  plan: string
  /**
   * Called by the close button and also after the changes were sent.
   */
  onClose: () => void
}

/**
 * Shows the agent's plan as a document. The person can edit it and comment on passages, and send all that back as one
 * prompt.
 */
export function PlanPane({ session, plan, onClose }: PlanPaneProps) {
  const t = useTranslation()
  const { id: sessionId } = session
  // Stands in while nothing is stored. Its `presented` is the current `plan`, so a pane without
  // notes follows each new plan and shows no notice about a newer one.
  const noNotes: PlanNotes = { presented: plan, edited: null, comments: [] }
  const notes = usePlanNotes(sessionId) ?? noNotes
  const { presented, edited, comments } = notes
  const shown = edited ?? presented
  const [isEditing, setEditing] = useState(false)
  /** The question that is open because an action would drop the person's edits. */
  const [asking, setAsking] = useState<'newer' | 'reset' | null>(null)

  const pane = useRef<HTMLElement>(null)
  // Moves the focus into the pane once, when it opens. The `tabIndex` of -1 on the aside is what
  // lets it take focus.
  useEffect(() => pane.current?.focus({ preventScroll: true }), [])

  const { awaitsReview, requestChanges } = useRequestPlanChanges(sessionId)
  // Null without comments when the edit differs from the presented plan by nothing more than outer
  // whitespace; the send button is then disabled.
  const request = formatPlanChangeRequest(presented, shown, comments, { awaitsReview })
  const send = useMutation({
    // The notes go along with the prompt because their JSON is the key for the prompt's id, so
    // trying again with unchanged notes asks for the id by the same key.
    mutationFn: (prompt: string) => requestChanges(prompt, notes),
    onSuccess() {
      // Notes are dropped only here, after success. When sending fails they stay stored, and the
      // person can send them again.
      writePlanNotes(sessionId, undefined)
      toast.success({ title: t('planReview.sent') })
      onClose()
    },
    onError: (cause) => toast.error({ title: t('planReview.sendFailed'), cause }),
  })
  // Success erases the stored notes, so text typed during the send would be lost with them. The
  // editor is therefore read-only until the send settles.
  const locked = send.isPending
  const canSend = takesPrompts(session)

  /** Reads the stored notes, because a closing comment editor may save into them after the last render. */
  const readNotes = () => readPlanNotes(sessionId) ?? noNotes
  const change = (next: Partial<PlanNotes>) => {
    const changed = { ...readNotes(), ...next }
    // Notes that say nothing are removed, not stored, because `UnsentPlanNotes` warns for as long
    // as an entry exists. With `presented` "A" and no comments, typing "AB" stores an entry and
    // going back to "A" removes it.
    const isEmpty = changed.comments.length === 0 && (changed.edited ?? changed.presented) === changed.presented
    writePlanNotes(sessionId, isEmpty ? undefined : changed)
  }
  // Comments survive a change of the base plan. One whose quote isn't found in the new text loses
  // its mark but stays in the list and in the prompt.
  const dropEdits = (next: string) => {
    setAsking(null)
    change({ presented: next, edited: null })
  }

  // Inside this component `document` is this ref and hides the browser's global. It is null while
  // the text area is shown.
  const document = useRef<HTMLDivElement>(null)
  const { selection, closeComment, planSelectionToComment } = usePlanComments({
    comments,
    source: isEditing ? '' : shown,
    enabled: !isEditing,
    locked,
    document,
  })
  // Undefined for a newly selected passage, which has no `commentId`; `saveComment` then adds a
  // comment where it would otherwise replace one.
  const commented = comments.find(({ id }) => id === selection?.commentId)
  const removeComment = (id: string) => {
    closeComment()
    const removed = comments.find((comment) => comment.id === id)
    change({ comments: comments.filter((comment) => comment !== removed) })
    if (!removed) return
    toast.info({
      title: t('planReview.comment.removed'),
      message: removed.body,
      actions: [
        {
          label: t('common.undo'),
          effect: 'in-place',
          // Reads the store at the time of the click, since other comments may have changed while
          // the toast was up. The restored comment goes to the end: the first of three comes back
          // as the third, and is numbered so in the prompt.
          onClick: () => change({ comments: [...readNotes().comments, removed] }),
        },
      ],
    })
  }
  const saveComment = (body: string) => {
    if (!selection) return
    const saved: PlanNote = { id: commented?.id ?? crypto.randomUUID(), quote: selection.quote, body }
    const { comments: now } = readNotes()
    // An existing comment is replaced in place and keeps its id. If it has been removed in the
    // meantime, the map finds no match, so a late save doesn't bring it back.
    change({ comments: commented ? now.map((each) => (each.id === saved.id ? saved : each)) : [...now, saved] })
  }

  const commentHint = selection ? t('planReview.comment.open') : t('planReview.comment.hint')
  // A session that takes no prompts is explained in both modes. Otherwise the hint is `false`
  // during editing, which React renders as nothing.
  const hint = canSend ? !isEditing && commentHint : t('planReview.unavailable')
  return (
    <aside ref={pane} tabIndex={-1} aria-label={t('chat.plan')} className={styles.pane}>
      <header className={styles.header}>
        <h2>{t('chat.plan')}</h2>
        {edited !== null && edited !== presented && !locked && (
          <IconButton size="xs" label={t('planReview.reset')} onClick={() => setAsking('reset')}>
            <Undo2 aria-hidden />
          </IconButton>
        )}
        <Button
          variant="ghost"
          size="xs"
          disabled={locked}
          onClick={() => {
            // An open selection disables the send button, and its editor is drawn only in the
            // preview. Left open across the switch, it would block sending with no editor on
            // screen to close it.
            closeComment()
            setEditing(!isEditing)
          }}
        >
          {isEditing ? <Eye aria-hidden /> : <Pencil aria-hidden />}
          {t(isEditing ? 'planReview.preview' : 'planReview.edit')}
        </Button>
        <IconButton size="xs" label={t('common.close')} onClick={onClose}>
          <X aria-hidden />
        </IconButton>
      </header>
      {plan.trim() !== presented.trim() && (
        <div role="status" className={styles.newer}>
          {t('planReview.newer')}
          <Button size="xs" disabled={locked} onClick={() => (edited === null ? dropEdits(plan) : setAsking('newer'))}>
            {t('planReview.newer.action')}
          </Button>
        </div>
      )}
      {isEditing ? (
        <TextArea
          autoFocus
          aria-label={t('planReview.editor')}
          className={styles.editor}
          readOnly={locked}
          value={shown}
          onChange={({ currentTarget }) => change({ edited: currentTarget.value })}
        />
      ) : (
        // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- a selection is made with the pointer or the keys
        <div
          ref={document}
          // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- a long document is scrolled with the keys
          tabIndex={0}
          className={styles.document}
          onPointerUp={(event) => planSelectionToComment(event)}
          onKeyDown={({ key, target, currentTarget }) => {
            // Key presses in the comment editor bubble up to here, so only Enter on the document
            // itself counts. Without a pointer position only selected text opens the editor, not a
            // marked passage.
            if (key === 'Enter' && target === currentTarget) planSelectionToComment()
          }}
        >
          <MessageMarkdown source={shown} />
          {selection && (
            <PlanCommentEditor
              key={`${selection.commentId} ${selection.quote}`}
              selection={selection}
              body={commented?.body ?? ''}
              onSave={saveComment}
              onRemove={commented && (() => removeComment(commented.id))}
              onClose={closeComment}
            />
          )}
        </div>
      )}
      <footer className={styles.footer}>
        <PlanCommentList comments={comments} locked={locked} onRemove={removeComment} />
        <div className={styles.actions}>
          <span>{hint}</span>
          <Button
            variant="primary"
            size="sm"
            loading={locked}
            disabled={request === null || !canSend || selection !== null}
            onClick={() => request !== null && send.mutate(request)}
          >
            {t('planReview.send')}
          </Button>
        </div>
      </footer>
      <ConfirmDialog
        open={asking !== null}
        destructive
        title={t(asking === 'reset' ? 'planReview.reset.confirm' : 'planReview.newer.confirm')}
        description={t('planReview.dropped')}
        confirmLabel={t(asking === 'reset' ? 'planReview.reset' : 'planReview.newer.action')}
        onConfirm={() => dropEdits(asking === 'reset' ? presented : plan)}
        onClose={() => setAsking(null)}
      />
    </aside>
  )
}
