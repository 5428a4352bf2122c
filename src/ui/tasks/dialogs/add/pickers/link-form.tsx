/*
 * Reads addresses from one text field and adds each of them, to the composer's collection or to a
 * task. Submitting goes through `add`, which stops at the first word that is no address; closing
 * the dialog goes through `addOnClose`, which adds whatever it can. Both end in `addAll`, which
 * empties the field at once and puts back the addresses that failed. The field's text is the one
 * source: the addresses are read from it anew in each render.
 */
import { useId, useState, type FormEvent } from 'react'
import { Field, type FieldMessage } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRegisterPickChanges } from '#ui/providers/add-dialog/pick-changes.tsx'
import { TypedIssues } from '#ui/providers/add-dialog/typed-issues.tsx'
import { useTaskLinkMutation } from '#ui/work/tasks/task-links.ts'
import type { ResourceWriteAnnouncer } from '#ui/tasks/dialogs/list/write-announcer.ts'
import type { AddResourceTarget } from '../dialog-input.ts'
import styles from './pickers.module.css'
import { launchLinkOf, readTypedLinks } from './typed-links.ts'

interface LinkFormProps {
  kind: 'issue' | 'pr' | 'link'
  target: AddResourceTarget
  announcer: ResourceWriteAnnouncer
}

/**
 * From the kind that the back end answers to the form's own kinds. An artifact counts as a link,
 * so adding one through the link form is not reported as something else.
 */
const kinds = { issue: 'issue', pr: 'pr', url: 'link', artifact: 'link' } as const

/** Adds what addresses lead to. What kind of item that is, the address tells. */
export function LinkForm({ kind, target, announcer }: LinkFormProps) {
  const t = useTranslation()
  const id = useId()
  const [text, setText] = useState('')
  const [message, setMessage] = useState<FieldMessage | null>(null)
  // How many addresses are being added. Above 0 it holds back another submit, but the field can
  // still be typed in.
  const [adding, setAdding] = useState(0)
  const { mutateAsync: addLink } = useTaskLinkMutation({ failed: null })
  const { urls, invalid } = readTypedLinks(text)

  async function add(): Promise<void> {
    const problem = invalid[0]
      ? t('taskDetail.addDialog.link.invalid', { text: invalid[0] })
      : urls.length === 0 && t('taskDetail.addDialog.link.empty')
    if (problem) setMessage({ tone: 'error', text: problem, focus: true })
    else await addAll()
  }

  /** The dialog closes, and nobody can mend here any more what is no address. */
  function addOnClose(): void {
    // A toast, because a message at the field would vanish with the form. It names all the wrong
    // words at once, and the good addresses are still added.
    if (invalid.length > 0) {
      toast.error({ title: t('taskDetail.addDialog.link.invalid', { text: invalid.join(' ') }) })
    }
    if (urls.length > 0) void addAll()
  }

  async function addAll(): Promise<void> {
    setMessage(null)
    // Emptied before the requests, so that the next address can be typed meanwhile. `urls` keeps
    // the addresses of the render that started this.
    setText('')
    if (target.mode === 'collect') {
      // What the form calls `link` is called `url` here; the other two kinds have the same name in
      // both.
      target.collect.onAddLinks(urls.map((url) => launchLinkOf(url, kind === 'link' ? 'url' : kind)))
      return
    }
    setAdding(urls.length)
    // Filled in pairs, so the same index in both belongs to one address. The order is that of
    // failing, not of typing.
    const failed: string[] = []
    const reasons: string[] = []
    await Promise.all(
      urls.map(async (url) => {
        // Caught for each address, so that one failure does not end `Promise.all` before the
        // others are done.
        try {
          const added = await addLink({ taskId: target.taskId, input: { url } })
          const title = added.title ?? url
          if (added.attached) announcer.landed('added', title)
          const place = kinds[added.kind]
          // Not attached means that the task had the link before, so nothing is announced as
          // added. With several addresses, a later message replaces an earlier one.
          if (!added.attached) setMessage({ tone: 'info', text: t('taskDetail.addDialog.link.known', { title }) })
          else if (place !== kind) {
            setMessage({ tone: 'info', text: t(`taskDetail.addDialog.link.addedAs.${place}`, { title }) })
          }
        } catch (err) {
          const reason = err instanceof Error ? err.message : ''
          failed.push(url)
          reasons.push(reason)
          // While `isUp` answers true, the message at the field is enough; otherwise the announcer
          // has to tell it.
          if (!announcer.isUp()) announcer.failed('taskDetail.resources.row.addFailed', url, reason)
        }
      }),
    )
    setAdding(0)
    // What could not be added is there again to be mended, before what was typed since.
    setText((now) => [...failed, now].filter(Boolean).join(' '))
    // Set after all requests, so an error outlasts the notes from above. Only the first failure is
    // explained; the others are seen by their return to the field.
    if (failed[0]) {
      const words = { title: failed[0], reason: reasons[0] ?? '' }
      setMessage({ tone: 'error', text: t('taskDetail.resources.row.addFailed', words), focus: true })
    }
  }
  // Counts only valid addresses as additions. The last function drops what was typed without
  // adding it.
  useRegisterPickChanges(kind, { adds: urls.length, removes: 0 }, addOnClose, () => setText(''))
  return (
    <>
      <form
        className={styles.linkForm}
        onSubmit={(event: FormEvent) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault()
          // The button is only `aria-disabled`, so an empty field can still be submitted; `add`
          // then says what is missing.
          if (adding === 0) void add()
        }}
      >
        <Field
          label={t(`taskDetail.addDialog.link.label.${kind}`)}
          htmlFor={id}
          message={message}
          className={styles.grow}
        >
          <Input
            id={id}
            size="md"
            type="text"
            inputMode="url"
            autoFocus
            autoComplete="off"
            spellCheck={false}
            placeholder="https://"
            value={text}
            onChange={(event) => {
              // The message was about the text as it stood, so it goes with the first change.
              setMessage(null)
              setText(event.currentTarget.value)
            }}
          />
        </Field>
        <Button type="submit" variant="primary" aria-disabled={text.trim() === ''} loading={adding > 0}>
          {t('common.add')}
        </Button>
      </form>
      {kind === 'issue' && <TypedIssues text={text} onPick={({ issue }) => setText(issue.url)} />}
    </>
  )
}
