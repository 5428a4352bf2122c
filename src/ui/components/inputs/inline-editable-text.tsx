import { Check, Pencil, X } from 'lucide-react'
import {
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type KeyboardEvent,
  type MouseEvent,
  type Ref,
} from 'react'
import { flushSync } from 'react-dom'
import { decideEditableCommit } from '#ui/foundation/helpers/editable-commit.ts'
import { useWhenGone } from '#ui/foundation/helpers/use-when-gone.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useUnsavedWork } from '#ui/foundation/helpers/use-unsaved-work.ts'
import { IconButton } from '../primitives/button/icon-button.tsx'
import { mergeClassNames } from '../primitives/class-names.ts'
import { TruncationTooltip } from '../primitives/tooltip/truncation-tooltip.tsx'
import styles from './inline-editable-text.module.css'
import { Input } from './text-inputs.tsx'

export interface InlineEditableTextHandle {
  /** For a command elsewhere, such as a menu's. */
  edit: () => void
}

export interface InlineEditableTextProps {
  ref?: Ref<InlineEditableTextHandle>
  value: string
  /** What the text is, such as "Task name". */
  label: string
  /** Gets the trimmed text, unless that is empty or as it was. */
  onCommit: (text: string) => void
  maxLength?: number
  className?: string
}

/** Text that becomes a field by its button or a double click. Enter and leaving the field commit; Escape reverts. */
export function InlineEditableText({ ref, value, label, onCommit, maxLength, className }: InlineEditableTextProps) {
  const t = useTranslation()
  const [before, setBefore] = useState<string | null>(null)
  const editButton = useRef<HTMLButtonElement>(null)
  useImperativeHandle(ref, () => ({ edit: () => setBefore((editing) => editing ?? value) }), [value])

  function finish(edited: string, { refocus }: { refocus: boolean }) {
    const decision = decideEditableCommit(edited, before ?? value)
    if (refocus) {
      flushSync(() => setBefore(null))
      editButton.current?.focus()
    } else setBefore(null)
    if (decision.kind === 'commit') onCommit(decision.value)
  }

  return (
    <span data-slot="inline-editable-text" className={mergeClassNames(styles.editable, className)}>
      {before === null ? (
        <>
          <TruncationTooltip content={value}>
            <span className={styles.text} onDoubleClick={() => setBefore(value)}>
              {value}
            </span>
          </TruncationTooltip>
          <IconButton
            {...editButtonProps}
            ref={editButton}
            label={t('primitives.inlineEdit.edit', { label })}
            className={mergeClassNames(styles.button, styles.edit)}
            onClick={() => setBefore(value)}
          >
            <Pencil />
          </IconButton>
        </>
      ) : (
        <InlineTextEditor before={before} label={label} maxLength={maxLength} finish={finish} />
      )}
    </span>
  )
}

const editButtonProps = { size: 'xs', 'data-hit-area': 'block', className: styles.button } as const

export interface InlineTextEditorProps {
  before: string
  label: string
  maxLength?: number | undefined
  /** Called once, with `before` when the person gave up. `refocus`: the focus was in the field, which goes now. */
  finish: (edited: string, options: { refocus: boolean }) => void
}

/** The field alone, for whoever decides elsewhere that a text is edited. */
export function InlineTextEditor({ before, label, maxLength, finish }: InlineTextEditorProps) {
  const t = useTranslation()
  const [text, setText] = useState(before)
  const field = useRef<HTMLInputElement>(null)
  // Taking the field out of the page blurs it, which would commit a second time, or what was reverted.
  const isFinished = useRef(false)
  const end = (edited: string, refocus = true) => {
    if (isFinished.current) return
    isFinished.current = true
    finish(edited, { refocus })
  }
  // A page that goes away under the cursor, as by the browser's back key, tells the field no blur.
  useWhenGone(() => end(text, false))
  const isUnsaved = text !== before
  useUnsavedWork(isUnsaved)
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    event.preventDefault()
    end(text)
  }
  // On the window and before all others: a dialog around the field would take Escape first, and close.
  const revertOnEscape = useEffectEvent((event: globalThis.KeyboardEvent) => {
    if (event.key !== 'Escape' || event.target !== field.current) return
    event.stopPropagation()
    if (!event.isComposing) end(before)
  })
  useLayoutEffect(() => {
    field.current?.focus()
    field.current?.select()
    const listener = (event: globalThis.KeyboardEvent) => revertOnEscape(event)
    window.addEventListener('keydown', listener, true)
    return () => window.removeEventListener('keydown', listener, true)
  }, [])

  // The keys do what the buttons do, and a press on one must not count as leaving the field.
  const buttonProps = { ...editButtonProps, tabIndex: -1, onMouseDown: (event: MouseEvent) => event.preventDefault() }
  return (
    <>
      <Input
        ref={field}
        size="xs"
        aria-label={label}
        value={text}
        maxLength={maxLength}
        className={styles.field}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKeyDown}
        onBlur={() => {
          // Whoever goes to another window to copy something comes back to the field.
          if (document.activeElement !== field.current) end(text, false)
        }}
      />
      <IconButton {...buttonProps} label={t('common.save')} onClick={() => end(text)}>
        <Check />
      </IconButton>
      <IconButton {...buttonProps} label={t('common.cancel')} onClick={() => end(before)}>
        <X />
      </IconButton>
    </>
  )
}
