/*
 * A controlled textarea whose text lives with the caller: each change goes out through onChange
 * and comes back as the text prop, while caret and focus are set just once, on mount.
 */
import { useLayoutEffect, useRef } from 'react'
import styles from './note.module.css'
import type { NoteOpening } from './use-note-card-state.ts'

interface PlainEditorProps {
  text: string
  /** For assistive technology. */
  label: string
  opening: NoteOpening
  focusOnOpen: boolean
  onChange: (text: string) => void
}

/** Takes what a person types while the note's editor is still being loaded. */
export function PlainEditor({ text, label, opening, focusOnOpen, onChange }: PlainEditorProps) {
  const field = useRef<HTMLTextAreaElement>(null)
  // Holds the props of the first render, so that later typing can't move the caret.
  const start = useRef({ text, opening, focusOnOpen })
  useLayoutEffect(() => {
    const { text: first, opening: place, focusOnOpen: takesFocus } = start.current
    const lines = first.split('\n')
    const caret = lines.slice(0, place.at === 'end' ? lines.length : place.line).join('\n').length
    field.current?.setSelectionRange(caret, caret)
    if (takesFocus) field.current?.focus()
  }, [])
  return (
    <textarea
      ref={field}
      aria-label={label}
      value={text}
      className={styles.plain}
      onChange={({ currentTarget }) => onChange(currentTarget.value)}
    />
  )
}
