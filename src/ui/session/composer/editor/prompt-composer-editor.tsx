import {
  history,
  historyKeymap,
  insertNewlineKeepIndent,
  isolateHistory,
  standardKeymap,
  undoDepth,
} from '@codemirror/commands'
import { Annotation, Compartment, EditorState, Prec, Transaction, type Extension } from '@codemirror/state'
import { EditorView, keymap, placeholder as placeholderText } from '@codemirror/view'
import { useImperativeHandle, useLayoutEffect, useRef, useState, type Ref } from 'react'
import { findChange } from '#ui/foundation/drafts/merge-texts.ts'
import type { DraftChange, PromptDraft } from '../drafts/session-drafts.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { onComposerKeyDown, type ComposerKeys } from './composer-keys.ts'
import { onComposerPaste, type ComposerPaste } from './composer-paste.ts'
import { composerEditorTheme } from './editor-theme.ts'
import type { MarkupInputs } from './markup/build-decorations.ts'
import { composerMarkup, leaveCodeBlock } from './markup/markup-editing.ts'
import { setMarkupInputs } from './markup/markup-state.ts'
import type { HistoryEditor } from './prompt-history.ts'

export interface ComposerEditorHandle extends HistoryEditor {
  readonly view: EditorView
  focus(): void
  /** Replaces the selection, or the given range, by a text. */
  insert(text: string, range?: { from: number; to: number }): void
}

export interface PromptComposerEditorProps {
  /** The draft that is edited. */
  draft: PromptDraft
  ref?: Ref<ComposerEditorHandle>
  /** The field's name for screen readers. */
  label: string
  placeholder?: string | undefined
  readOnly?: boolean
  /** The id of the selected suggestion, while the list is open. */
  activeOption?: string | undefined
  /** The actions for keys and pastes. They are read with each event, so they may change at any time. */
  keys: ComposerKeys
  paste: ComposerPaste
  markup?: Partial<MarkupInputs>
  /** Called after each change of the text or the caret. */
  onCaret?: (text: () => string, caret: number) => void
  /** Further editor extensions. Only those of the first render are used. */
  extensions?: Extension
}

/** Marks changes that don't come from typing: text received from the draft, or text that is only shown. */
const draftChange = Annotation.define<'received' | 'shown'>()

/**
 * The text that each editor has. The draft reports every change back to the editor that made it, which can ignore it by
 * this.
 */
const shownTexts = new WeakMap<EditorView, string>()

/** The selection that a closed editor had, for the next editor of the same draft. */
const leftAt = new WeakMap<PromptDraft, Pick<EditorState, 'doc' | 'selection'>>()

/**
 * The text field of a composer. It draws each key at once, and never waits for the page to render; only the draft is
 * told of the text.
 */
export function PromptComposerEditor({
  draft,
  ref,
  label,
  placeholder = '',
  readOnly = false,
  activeOption,
  keys,
  paste,
  markup,
  onCaret,
  extensions = [],
}: PromptComposerEditorProps) {
  const container = useRef<HTMLDivElement>(null)
  const latest = useLatest({ draft, keys, paste, onCaret })
  const [settings] = useState(() => new Compartment())
  const [ownExtensions] = useState(() => [createExtensions(latest), settings.of([]), extensions])
  // A ref and not a state, so that a parent can focus the editor as soon as it is mounted.
  const editor = useRef<EditorView>(null)

  useLayoutEffect(() => {
    const view = new EditorView({ parent: container.current!, extensions: ownExtensions })
    editor.current = view
    return () => view.destroy()
  }, [ownExtensions])

  useLayoutEffect(() => {
    const attributes = {
      'aria-label': label,
      'aria-readonly': `${readOnly}`,
      ...(activeOption && { 'aria-activedescendant': activeOption, 'aria-haspopup': 'listbox' }),
      spellcheck: 'true',
      autocapitalize: 'sentences',
    }
    editor.current!.dispatch({
      effects: settings.reconfigure([
        EditorView.contentAttributes.of(attributes),
        placeholderText(placeholder),
        EditorState.readOnly.of(readOnly),
        EditorView.editable.of(!readOnly),
      ]),
    })
  }, [settings, label, placeholder, readOnly, activeOption])

  useLayoutEffect(() => {
    if (markup) editor.current!.dispatch({ effects: setMarkupInputs.of(markup) })
  }, [markup])

  useLayoutEffect(() => {
    const view = editor.current!
    const follow = (change: DraftChange) => {
      const { text } = draft.read()
      if (shownTexts.get(view) === text) return
      shownTexts.set(view, text)
      const lost = draft.lostText()
      // In a new editor, one undo is to bring back what another window removed. So the lost text is put in first.
      if (lost !== '' && view.state.doc.length === 0 && undoDepth(view.state) === 0) {
        const annotations = [draftChange.of('received'), Transaction.addToHistory.of(false)]
        view.dispatch({ changes: { from: 0, insert: lost }, annotations })
      }
      const { state } = view
      const doc = state.toText(text)
      if (doc.eq(state.doc)) return
      const [before, after] = [state.doc.toString(), doc.toString()]
      // Only what differs is replaced, so that the caret stays at its word.
      const { start, end } = findChange(before, after)
      const insert = after.slice(start, after.length - before.length + end)
      const changes = state.changes({ from: start, to: end, insert })
      // A caret at the end of the text stays at the end.
      const moved = (place: number) => (place === state.doc.length ? doc.length : changes.mapPos(place))
      const { anchor, head } = state.selection.main
      view.dispatch({
        changes,
        selection: { anchor: moved(anchor), head: moved(head) },
        // A person can take back what they did here: a prompt that was sent is there again after one undo. So is what
        // another window, or a restored backup, took away.
        annotations: [
          draftChange.of('received'),
          Transaction.addToHistory.of(change === 'here' || end > start),
          isolateHistory.of('full'),
        ],
      })
      if (text === '') latest.current.keys.onEmptied?.()
    }
    follow('elsewhere')
    const left = leftAt.get(draft)
    if (left?.doc.eq(view.state.doc)) view.dispatch({ selection: left.selection })
    const unsubscribe = draft.subscribe(follow)
    return () => {
      unsubscribe()
      // The whole state would keep the removed editor in memory.
      const { doc, selection } = view.state
      leftAt.set(draft, { doc, selection })
      // The next editor doesn't know the way back from an earlier prompt to what was being written.
      draft.setText(draft.storedText(), { shown: true })
    }
  }, [draft, latest])

  useImperativeHandle(ref, () => createHandle(editor.current!), [])
  return <div ref={container} data-slot="prompt-composer-editor" />
}

interface EditorOwner {
  readonly current: Required<Pick<PromptComposerEditorProps, 'draft' | 'keys' | 'paste'>> &
    Pick<PromptComposerEditorProps, 'onCaret'>
}

const createExtensions = (owner: EditorOwner): Extension => [
  composerEditorTheme,
  composerMarkup,
  EditorView.lineWrapping,
  history(),
  Prec.highest(
    EditorView.domEventHandlers({
      keydown: (event, view) => onComposerKeyDown(event, view, owner.current.keys),
      paste: (event, view) => onComposerPaste(event, view, owner.current.paste),
    }),
  ),
  keymap.of([
    { key: 'ArrowDown', run: leaveCodeBlock },
    { key: 'Shift-Enter', run: insertNewlineKeepIndent },
    ...historyKeymap,
    ...standardKeymap.filter(({ key }) => key !== 'Enter'),
  ]),
  EditorView.updateListener.of(({ view, state, docChanged, selectionSet, transactions }) => {
    const { draft, onCaret } = owner.current
    const changes = transactions.filter((transaction) => transaction.docChanged)
    const kind = changes.at(-1)?.annotation(draftChange)
    if (docChanged && kind !== 'received') {
      const text = state.doc.toString()
      shownTexts.set(view, text)
      draft.setText(text, { shown: kind === 'shown' })
    }
    if (docChanged || selectionSet) onCaret?.(() => state.doc.toString(), state.selection.main.head)
  }),
]

const createHandle = (view: EditorView): ComposerEditorHandle => ({
  view,
  focus: () => view.focus(),
  read() {
    const { doc, selection } = view.state
    return { text: doc.toString(), start: selection.main.from, end: selection.main.to }
  },
  setDraft(text, caret, { shown = false } = {}) {
    const doc = view.state.toText(text)
    view.dispatch({
      changes: { from: 0, to: view.state.doc.length, insert: doc },
      selection: { anchor: caret === 'start' ? 0 : doc.length },
      scrollIntoView: true,
      ...(shown && { annotations: draftChange.of('shown') }),
    })
  },
  insert(text, range) {
    const { from, to } = range ?? view.state.selection.main
    view.dispatch({
      changes: { from, to, insert: text },
      selection: { anchor: from + view.state.toText(text).length },
      scrollIntoView: true,
      userEvent: 'input.complete',
    })
  },
})
