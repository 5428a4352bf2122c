/*
 * Wraps a CodeMirror view in a React component for writing Markdown. The first layout effect
 * builds the view once from the props of that moment and places the caret; the second brings later
 * changes of `text` into the open document. What a person types goes out through `onChange`, and
 * when it comes back as `text` it equals the document, so nothing is dispatched. The handlers are
 * reached through `latest`, so a long-lived view calls those of the newest render.
 */
import { history, historyKeymap, indentWithTab, standardKeymap } from '@codemirror/commands'
import { markdown, markdownKeymap, markdownLanguage } from '@codemirror/lang-markdown'
import { HighlightStyle, syntaxHighlighting } from '@codemirror/language'
import { Annotation, Transaction } from '@codemirror/state'
import { EditorView, keymap } from '@codemirror/view'
import { tags } from '@lezer/highlight'
import { useLayoutEffect, useRef } from 'react'
import { findChange } from '#ui/foundation/drafts/merge-texts.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import styles from './note.module.css'
import type { NoteOpening } from './use-note-card-state.ts'

export interface MarkdownEditorProps {
  text: string
  /** For assistive technology. */
  label: string
  /**
   * Where the caret starts: at the end of the text, or at the end of a given line. It is read
   * once, as the view is made.
   */
  opening: NoteOpening
  focusOnOpen: boolean
  onChange: (text: string) => void
  /** Escape, or Mod and Enter. */
  onDone: () => void
  /** The focus has left the editor, or the window. */
  onLeave: () => void
}

/**
 * The variables hold bare channel values, so `colour('brand')` gives `oklch(var(--brand))`.
 */
const colour = (name: string) => `oklch(var(--${name}))`

const highlighting = HighlightStyle.define([
  { tag: tags.heading, color: colour('content-strong'), fontWeight: 'var(--weight-strong)' },
  { tag: tags.strong, fontWeight: 'var(--weight-strong)' },
  { tag: tags.emphasis, fontStyle: 'italic' },
  { tag: tags.strikethrough, textDecoration: 'line-through' },
  { tag: [tags.link, tags.url], color: colour('brand') },
  { tag: [tags.processingInstruction, tags.contentSeparator, tags.labelName], color: colour('content-subtle') },
  { tag: tags.quote, color: colour('content-muted') },
  { tag: tags.monospace, fontFamily: 'var(--code-font-family, var(--font-mono))', fontSize: '0.94em' },
])

const theme = EditorView.theme({
  '&': { height: '100%' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { overflow: 'auto', fontFamily: 'inherit', lineHeight: 'var(--leading-relaxed)' },
  '.cm-content': { padding: 'calc(var(--spacing) * 4)', caretColor: 'currentColor' },
  '.cm-line': { padding: '0' },
})

/** The text is not the person's: it came from the note. */
const received = Annotation.define<true>()

/** Where a person writes Markdown. It draws itself on each key. */
export function MarkdownEditor({ text, label, opening, focusOnOpen, ...callbacks }: MarkdownEditorProps) {
  // The effect puts the editor's own DOM inside this element, and React renders no children there.
  const container = useRef<HTMLDivElement>(null)
  const editor = useRef<EditorView>(null)
  const latest = useLatest({ ...callbacks, text, label, opening, focusOnOpen })

  // `latest` is the sole dependency, so new text, labels or handlers don't rebuild the view, which
  // would lose the caret and the undo history.
  useLayoutEffect(() => {
    const { text: doc, label: name, opening: place, focusOnOpen: takesFocus } = latest.current
    // Returning true marks the key as handled, so later bindings and the browser's own action
    // don't run.
    const done = () => {
      latest.current.onDone()
      return true
    }
    // Bindings in one keymap are tried in order. The editor's own keys come first, and Markdown's
    // Enter, which continues a list, comes before the standard one.
    const view = new EditorView({
      parent: container.current!,
      doc,
      extensions: [
        theme,
        syntaxHighlighting(highlighting),
        markdown({ base: markdownLanguage }),
        EditorView.lineWrapping,
        EditorView.contentAttributes.of({ 'aria-label': name, spellcheck: 'true', autocapitalize: 'sentences' }),
        history(),
        keymap.of([
          { key: 'Mod-Enter', run: done },
          { key: 'Mod-s', run: () => (latest.current.onLeave(), true) },
          { key: 'Escape', run: done },
          ...markdownKeymap,
          indentWithTab,
          ...historyKeymap,
          ...standardKeymap,
        ]),
        EditorView.updateListener.of(({ docChanged, state, transactions }) => {
          // Changes marked as received are not reported, or text from elsewhere would be written
          // back as the person's own edit. An undo bears no such mark and is reported like typing.
          if (docChanged && !transactions.some((transaction) => transaction.annotation(received))) {
            latest.current.onChange(state.doc.toString())
          }
        }),
        EditorView.domEventHandlers({ blur: () => latest.current.onLeave() }),
      ],
    })
    editor.current = view
    const { doc: lines } = view.state
    const caret = place.at === 'end' ? lines.length : lines.line(Math.min(place.line, lines.lines)).to
    view.dispatch({ selection: { anchor: caret }, scrollIntoView: place.at === 'line' })
    if (takesFocus) view.focus()
    return () => view.destroy()
  }, [latest])

  // The note was changed elsewhere, and nothing was typed here that isn't in it.
  useLayoutEffect(() => {
    const { state } = editor.current!
    // Both sides pass through CodeMirror's text type, which turns every line break into `\n`. A
    // note with `\r\n` therefore doesn't count as changed, and the offsets found below fit the
    // document.
    const [before, after] = [state.doc, state.toText(text)].map(String) as [string, string]
    if (after === before) return
    // No more than has changed: the caret and what can be undone keep their places in the rest.
    const { start, end } = findChange(before, after)
    // `end` counts in the old text, and the difference in length moves it to the new one. From "A
    // wheel" to "A big wheel", start and end are 2 and the insert is slice(2, 11 - 7 + 2), "big ".
    // Left out of the history, the change can't be undone here, while the person's own steps still
    // can.
    editor.current!.dispatch({
      changes: { from: start, to: end, insert: after.slice(start, after.length - before.length + end) },
      annotations: [received.of(true), Transaction.addToHistory.of(false)],
    })
  }, [text])

  return <div ref={container} data-slot="markdown-editor" className={styles.markdown} />
}
