/*
 * Keeps the composer's markup in the editor's state, so that drawing, caret movement, paste and
 * input filters read the same ranges. Words, titles and known tokens come in through the
 * `setMarkupInputs` effect, and each new build starts from the full text and the main caret.
 */
import { StateEffect, StateField, type EditorState } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import {
  buildComposerDecorations,
  findCaretFacts,
  type ComposerMarkup,
  type MarkupInputs,
} from './build-decorations.ts'

/** Changes the known tokens or titles that the decorations depend on. */
export const setMarkupInputs = StateEffect.define<Partial<MarkupInputs>>()

interface MarkupState extends ComposerMarkup {
  inputs: MarkupInputs
}

const noInputs: MarkupInputs = {
  known: new Set(),
  titles: new Map(),
  linkWords: { label: (_kind, title) => title, fallback: (_kind, shortId) => shortId },
  labels: { showMore: '', showLess: '' },
  onQuoteClick: null,
}

const build = (state: EditorState, inputs: MarkupInputs): MarkupState => ({
  inputs,
  ...buildComposerDecorations(state.doc.toString(), state.selection.main.head, inputs),
})

/**
 * Draws mentions, links, quotes and code as chips and blocks. The decorations are built again only when they could
 * differ.
 */
export const composerDecorationState = StateField.define<MarkupState>({
  create: (state) => build(state, noInputs),
  update(before, transaction) {
    const { state } = transaction
    let { inputs } = before
    for (const effect of transaction.effects) {
      if (effect.is(setMarkupInputs)) inputs = { ...inputs, ...effect.value }
    }
    // Compared by identity: an effect always makes a new object, so it causes a build even when
    // its values are the same.
    if (inputs !== before.inputs || transaction.docChanged) return build(state, inputs)
    return transaction.selection && looksDifferent(before, state) ? build(state, inputs) : before
  },
  // CodeMirror takes block widgets and replaced line breaks only from decorations given directly
  // like this, not from a function of the view.
  provide: (field) => [
    EditorView.decorations.from(field, ({ marks }) => marks),
    EditorView.atomicRanges.of((view) => view.state.field(field).atoms),
  ],
})

function looksDifferent(before: MarkupState, { doc, selection }: EditorState): boolean {
  const caret = selection.main.head
  const isLineEmpty = doc.lineAt(caret).length === 0
  // The old ranges still hold, because the text hasn't changed when this is called.
  const after = findCaretFacts(before, caret, isLineEmpty)
  return (
    after.caretRunStart !== before.caretRunStart ||
    after.caretBelowRun !== before.caretBelowRun ||
    after.editingCode !== before.editingCode
  )
}
