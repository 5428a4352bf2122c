/*
 * Keeps which session a page wants to delete, rename or copy, and draws the matching dialog. A
 * menu calls a request function with a session, the target goes down to `SessionDialogs`, and
 * closing sets it back to null. The rename dialog sends its change to the backend, while the copy
 * dialog reads the whole conversation, turns it into Markdown and writes that to the clipboard.
 * Both stay open when their work fails, so that the person can try again.
 */
import { useQuery } from '@tanstack/react-query'
import { useId, useRef, useState, type FormEvent } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { LabelledCheckbox } from '#ui/components/inputs/labelled-checkbox.tsx'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { copyTextToClipboard } from '#ui/components/primitives/clipboard/clipboard.ts'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useUnsavedWork } from '#ui/foundation/helpers/use-unsaved-work.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRenameSession } from '#ui/session/view/actions/lifecycle.ts'
import { SessionDeletionDialog, type SessionToDelete } from '#ui/session/view/cards/session-deletion.tsx'
import { useAutofocusSelect } from '#ui/shell/hooks/use-autofocus-select.ts'
import { conversationText, readWholeConversation } from './conversation-text.ts'
import styles from '#ui/work/tasks/dialogs.module.css'

/**
 * Null means that the dialog is closed. The three targets are independent of each other.
 */
export interface SessionDialogTargets {
  deleteTarget: SessionToDelete | null
  renameTarget: SessionRecord | null
  copyTarget: SessionRecord | null
  closeDelete: () => void
  closeRename: () => void
  closeCopy: () => void
}

/**
 * Adds the openers, which the page's menus need and `SessionDialogs` doesn't.
 */
interface SessionDialogState extends SessionDialogTargets {
  requestDelete: (session: SessionToDelete) => void
  requestRename: (session: SessionRecord) => void
  requestCopy: (session: SessionRecord) => void
}

/** For the page that draws `SessionDialogs`, and whose menus open them. */
export function useSessionDialogs(): SessionDialogState {
  // The state setter itself serves as the request function: a session opens the dialog, and null
  // closes it.
  const [deleteTarget, requestDelete] = useState<SessionToDelete | null>(null)
  const [renameTarget, requestRename] = useState<SessionRecord | null>(null)
  const [copyTarget, requestCopy] = useState<SessionRecord | null>(null)
  return {
    deleteTarget,
    renameTarget,
    copyTarget,
    requestDelete,
    requestRename,
    requestCopy,
    closeDelete: () => requestDelete(null),
    closeRename: () => requestRename(null),
    closeCopy: () => requestCopy(null),
  }
}

/** What a page asks about one of its sessions. */
export function SessionDialogs({ dialogs }: { dialogs: SessionDialogTargets }) {
  // The deletion dialog stays mounted and is told null when there is nothing to delete. The other
  // two are mounted for their target and keyed by its id, so a typed name, a ticked box or an
  // error doesn't carry over to another session or to the next opening.
  const { deleteTarget, renameTarget, copyTarget, closeDelete, closeRename, closeCopy } = dialogs
  return (
    <>
      <SessionDeletionDialog session={deleteTarget} onClose={closeDelete} />
      {renameTarget && <RenameSessionDialog key={renameTarget.id} session={renameTarget} onClose={closeRename} />}
      {copyTarget && <CopySessionDialog key={copyTarget.id} session={copyTarget} onClose={closeCopy} />}
    </>
  )
}

interface SessionDialogProps {
  session: SessionRecord
  onClose: () => void
}

function RenameSessionDialog({ session, onClose }: SessionDialogProps) {
  const t = useTranslation()
  const inputId = useId()
  const input = useRef<HTMLInputElement>(null)
  // The dialog's own focus on opening is cancelled below, so that it doesn't compete with this
  // hook for the field.
  useAutofocusSelect(input)
  const [name, setName] = useState(session.label)
  // Compares the text untrimmed, so even an added space counts as unsaved here, though `submit`
  // would treat it as no change.
  useUnsavedWork(name !== session.label)
  const [isEmpty, setEmpty] = useState(false)
  const { isPending, mutate } = useRenameSession()

  // Works on the trimmed name. With the label "Plan", typing "Plan " closes without a request, "
  // " shows the error and sends nothing, and "Plan B" is sent. A second Enter while that request
  // runs is ignored. The dialog closes on success alone, so a failure leaves the typed name in
  // place.
  function submit(event: FormEvent) {
    event.preventDefault()
    const wanted = name.trim()
    setEmpty(wanted === '')
    if (wanted === session.label) onClose()
    else if (wanted !== '' && !isPending) mutate({ sessionId: session.id, name: wanted }, { onSuccess: onClose })
  }
  return (
    <Dialog open onOpenChange={(next) => !next && onClose()}>
      <DialogContent aria-describedby={undefined} onOpenAutoFocus={(event) => event.preventDefault()}>
        <form className={styles.form} onSubmit={submit}>
          <DialogHeader>
            <DialogTitle>{t('session.renameDialog.title')}</DialogTitle>
          </DialogHeader>
          <Field
            label={t('session.renameDialog.name')}
            htmlFor={inputId}
            message={isEmpty ? { tone: 'error', text: t('session.renameDialog.empty'), focus: true } : null}
          >
            <Input
              id={inputId}
              ref={input}
              value={name}
              onChange={(event) => {
                // Typing takes the error away at once; the name is checked again at the next
                // submit.
                setEmpty(false)
                setName(event.currentTarget.value)
              }}
            />
          </Field>
          <DialogFooter>
            <Button onClick={onClose}>{t('common.cancel')}</Button>
            <Button type="submit" variant="primary" loading={isPending}>
              {t('common.save')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}

/** Puts what was said in a session on the clipboard, to be read or kept elsewhere. */
function CopySessionDialog({ session, onClose }: SessionDialogProps) {
  const t = useTranslation()
  const { agent } = useBackendClient()
  const { id, label, adapterName, adapterId } = session
  const [withSteps, setWithSteps] = useState(false)
  const [hasFailed, setFailed] = useState(false)
  // Read ahead: a browser lets a page write to the clipboard only right after a press.
  const { data, error, refetch, isFetching } = useQuery({
    queryKey: ['copiedConversation', id],
    // With an infinite stale time the conversation is read once for an open dialog, and with no
    // cache time it is dropped after closing, so the next opening reads what was said since.
    // `withSteps` isn't part of the key because it changes the text and not what is read.
    queryFn: () => readWholeConversation(agent, id),
    staleTime: Infinity,
    gcTime: 0,
  })
  // An empty adapter name falls back to the id too, which `??` wouldn't do.
  const speakers = { user: t('session.copyDialog.you'), agent: adapterName || adapterId }
  // Undefined while nothing is read yet, and '' when the session holds nothing to copy. The button
  // and the messages below tell these two apart.
  const text = data && conversationText(data, { speakers, withSteps })

  async function copy() {
    // `aria-disabled` leaves the button pressable, so an empty text has to be stopped here.
    if (!text) return
    // The label becomes the top heading over the speakers' second-level ones: a session "Plan"
    // starts with "# Plan", a blank line, and then "## " with the first speaker.
    const isCopied = await copyTextToClipboard(`# ${label}\n\n${text}\n`)
    // Also clears an earlier failure when a second try works.
    setFailed(!isCopied)
    if (!isCopied) return
    announceText(t('session.copyDialog.copied'))
    onClose()
  }
  // One message at a time: a failed read comes first, since there is no text to judge without it,
  // then an empty conversation, then a failed copy. When none applies the value is false or
  // undefined-like for the page, and no alert is drawn.
  const problem = error
    ? t('session.copyDialog.readFailed', { reason: error.message })
    : text === ''
      ? t('session.copyDialog.empty')
      : hasFailed && t('session.copyDialog.failed')
  return (
    <Dialog open onOpenChange={(next) => !next && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t('session.copyDialog.title', { name: label })}</DialogTitle>
          <DialogDescription>{t('session.copyDialog.help')}</DialogDescription>
        </DialogHeader>
        <LabelledCheckbox
          className={styles.check}
          checked={withSteps}
          onCheckedChange={setWithSteps}
          label={t('session.copyDialog.withSteps')}
        />
        {problem && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )}
        <DialogFooter>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          {error ? (
            <Button variant="primary" loading={isFetching} onClick={() => void refetch()}>
              {t('agent.error.tryAgain')}
            </Button>
          ) : (
            <Button variant="primary" loading={!data} aria-disabled={text === ''} onClick={() => void copy()}>
              {t('session.copyDialog.copy')}
            </Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
