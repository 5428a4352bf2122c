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
  /** Gets the trimmed text, unless that is empty or as it was. While it fails, the field stays open. */
  onCommit: (text: string) => unknown
  maxLength?: number
  className?: string
}

/** Text that becomes a field by its button or a double click. Enter and leaving the field commit; Escape reverts. */
export function InlineEditableText({ ref, value, label, onCommit, maxLength, className }: InlineEditableTextProps) {
  const t = useTranslation()
  const [before, setBefore] = useState<string | null>(null)
  const editButton = useRef<HTMLButtonElement>(null)
  useImperativeHandle(ref, () => ({ edit: () => setBefore((editing) => editing ?? value) }), [value])

  function save(edited: string) {
    const decision = decideEditableCommit(edited, before ?? value)
    return decision.kind === 'commit' && onCommit(decision.value)
  }
  function close({ refocus }: { refocus: boolean }) {
    if (!refocus) return setBefore(null)
    flushSync(() => setBefore(null))
    editButton.current?.focus()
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
        <InlineTextEditor before={before} label={label} maxLength={maxLength} save={save} onEnd={close} />
      )}
    </span>
  )
}

const editButtonProps = { size: 'xs', 'data-hit-area': 'block', className: styles.button } as const

export interface InlineTextEditorProps {
  before: string
  label: string
  maxLength?: number | undefined
  /** Gets a text that was changed. Rejects when it could not be saved, once the person was told why: then it stays open. */
  save: (edited: string) => unknown
  /** Called once: the field goes. `refocus`: the focus was in it. */
  onEnd: (options: { refocus: boolean }) => void
}

/** The field alone, for whoever decides elsewhere that a text is edited. */
export function InlineTextEditor({ before, label, maxLength, save, onEnd }: InlineTextEditorProps) {
  const t = useTranslation()
  const [text, setText] = useState(before)
  const field = useRef<HTMLInputElement>(null)
  const [state, setState] = useState<'open' | 'saving' | 'failed'>('open')
  // Taking the field out of the page blurs it, which would commit a second time, or what was reverted.
  const isFinished = useRef(false)
  const isSaving = useRef(false)
  const close = (refocus: boolean) => {
    if (isFinished.current) return
    isFinished.current = true
    onEnd({ refocus })
  }
  async function commit(refocus = true) {
    if (isFinished.current || isSaving.current) return
    const saving = text === before ? undefined : save(text)
    if (!(saving instanceof Promise)) return close(refocus)
    isSaving.current = true
    setState('saving')
    try {
      await saving
      // Whoever went on to something else meanwhile stays there.
      close(refocus && document.activeElement === field.current)
    } catch {
      setState('failed')
    } finally {
      isSaving.current = false
    }
  }
  // A page that goes away under the cursor, as by the browser's back key, tells the field no blur.
  useWhenGone(() => void commit(false))
  const isUnsaved = text !== before
  useUnsavedWork(isUnsaved)
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    event.preventDefault()
    void commit()
  }
  // On the window and before all others: a dialog around the field would take Escape first, and close.
  const revertOnEscape = useEffectEvent((event: globalThis.KeyboardEvent) => {
    if (event.key !== 'Escape' || event.target !== field.current) return
    event.stopPropagation()
    if (!event.isComposing) close(true)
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
        readOnly={state === 'saving'}
        aria-invalid={state === 'failed' || undefined}
        maxLength={maxLength}
        className={styles.field}
        onChange={(event) => {
          setText(event.target.value)
          setState('open')
        }}
        onKeyDown={onKeyDown}
        onBlur={() => {
          // Whoever goes to another window to copy something comes back to the field.
          if (document.activeElement !== field.current) void commit(false)
        }}
      />
      <IconButton {...buttonProps} label={t('common.save')} onClick={() => void commit()}>
        <Check />
      </IconButton>
      <IconButton {...buttonProps} label={t('common.cancel')} onClick={() => close(true)}>
        <X />
      </IconButton>
    </>
  )
}
