/*
 * Draws the two kinds of question a page can hold open, a script dialog and an opened select list,
 * as components over the page. Each takes its question as `asked` and reports through `onAnswer`:
 * a dialog answers with `accept`, a list with `choice`. Neither closes itself, so it stays in
 * sight until the caller stops rendering it.
 */
import { useEffect, useId, useRef, useState } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import type { PageAnswer, PageChoice, PageDialog } from '#common/browser/pages.ts'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './browser-pane.module.css'

interface QuestionProps<Asked> {
  asked: Asked
  onAnswer: (answer: PageAnswer) => void
}

/** Draws an alert, confirm or prompt dialog of a page's script, which waits for the answer. */
export function PageDialogCard({ asked, onAnswer }: QuestionProps<PageDialog>) {
  const t = useTranslation()
  const messageId = useId()
  const { type, defaultText } = asked
  // The default text seeds the state at mount only; a later change of `asked` in the same mounted
  // card leaves the typed text alone.
  const [text, setText] = useState(defaultText)
  const leaves = type === 'beforeunload'
  // A notice leaves nothing to decide, so it gets no cancel button. Escape still answers `accept:
  // false` for it.
  const isNotice = type === 'alert' || type === 'download' || type === 'login'
  return (
    <form
      role="alertdialog"
      aria-label={t('browser.dialog.title')}
      aria-describedby={messageId}
      className={styles.dialog}
      onSubmit={(event) => {
        event.preventDefault()
        // Only a prompt's answer carries text: typing "Ann" gives `{ accept: true, text: 'Ann' }`,
        // while a confirm gives `{ accept: true }`, because spreading `false` adds nothing.
        onAnswer({ accept: true, ...(type === 'prompt' && { text }) })
      }}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return
        event.preventDefault()
        onAnswer({ accept: false })
      }}
    >
      <p id={messageId}>{textOf(asked, t)}</p>
      {type === 'prompt' && (
        <Input autoFocus aria-labelledby={messageId} value={text} onChange={(event) => setText(event.target.value)} />
      )}
      <div>
        {!isNotice && (
          <Button type="button" onClick={() => onAnswer({ accept: false })}>
            {t(leaves ? 'browser.dialog.stay' : 'common.cancel')}
          </Button>
        )}
        <Button type="submit" variant="primary" autoFocus={type !== 'prompt'}>
          {t(leaves ? 'browser.dialog.leave' : 'browser.dialog.ok')}
        </Button>
      </div>
    </form>
  )
}

/**
 * For a download, `message` is put into the text as the name. The leave and login texts are fixed
 * and ignore `message`; the other types show it as it is.
 */
function textOf({ type, message }: PageDialog, t: Translator): string {
  if (type === 'beforeunload') return t('browser.dialog.leaveText')
  if (type === 'download') return t('browser.dialog.downloadText', { name: message })
  return type === 'login' ? t('browser.dialog.loginText') : message
}

/** Draws the open list of a page's select element, at its place. */
export function PageList({ asked, onAnswer }: QuestionProps<PageChoice>) {
  const t = useTranslation()
  const field = useRef<HTMLSelectElement>(null)
  const { box, options, selected } = asked
  useEffect(() => {
    field.current?.focus()
    try {
      field.current?.showPicker()
    } catch {
      // `showPicker` needs a recent click. Without one, the list opens with the next click.
    }
  }, [])
  // The index is taken before grouping, because the answer is a position in the ungrouped list.
  // Options A, B and C, with A and C in one group, are drawn as A, C, B but keep the values 0, 2,
  // 1.
  const groups = Map.groupBy(
    options.map((option, index) => ({ ...option, index })),
    ({ group }) => group,
  )
  return (
    <select
      ref={field}
      aria-label={t('browser.list.label')}
      className={styles.list}
      style={Object.fromEntries(
        Object.entries({ left: box.x, top: box.y, width: box.width, height: box.height }).map(([name, pixels]) => [
          name,
          `calc(var(--page-scale) * ${pixels}px)`,
        ]),
      )}
      defaultValue={selected}
      onChange={(event) => onAnswer({ choice: Number(event.target.value) })}
      onBlur={() => onAnswer({ choice: null })}
      onKeyDown={(event) => {
        if (event.key === 'Escape') onAnswer({ choice: null })
      }}
    >
      {[...groups].map(([group, members]) => {
        const items = members.map(({ label, index, isDisabled }) => (
          <option key={index} value={index} disabled={isDisabled}>
            {label}
          </option>
        ))
        // Options with an empty group name stand directly in the select, without a heading.
        return group ? (
          <optgroup key={group} label={group}>
            {items}
          </optgroup>
        ) : (
          items
        )
      })}
    </select>
  )
}
