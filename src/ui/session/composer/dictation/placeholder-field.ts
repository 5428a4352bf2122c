import { StateEffect, StateField } from '@codemirror/state'
import { Decoration, EditorView } from '@codemirror/view'
import styles from './dictation.module.css'
import { DictationPlaceholderWidget } from './dictation-placeholder.ts'

interface Placeholder {
  /** The live text so far. */
  text: string
  listening: boolean
}

const changePlaceholder = StateEffect.define<Placeholder | null>()

const placeholderField = StateField.define<Placeholder | null>({
  create: () => null,
  update: (shown, { effects }) =>
    effects.reduce((now, effect) => (effect.is(changePlaceholder) ? effect.value : now), shown),
  provide: (self) => [
    // The class hides the editor's own placeholder during a dictation.
    EditorView.editorAttributes.compute([self], (state): Record<string, string> =>
      state.field(self) ? { class: styles.dictating! } : {},
    ),
    EditorView.decorations.compute([self, 'doc'], (state) => {
      const shown = state.field(self)
      if (!shown) return Decoration.none
      const { doc } = state
      const leadingSpace = doc.length > 0 && !/\s/.test(doc.sliceString(doc.length - 1))
      const widget = new DictationPlaceholderWidget(shown.text, shown.listening, leadingSpace)
      return Decoration.set(Decoration.widget({ widget, side: 1 }).range(doc.length))
    }),
  ],
})

/** Shows the live text of a dictation at the end of the editor's text; null removes it. */
export function showDictation(view: EditorView, placeholder: Placeholder | null): void {
  const isThere = view.state.field(placeholderField, false) !== undefined
  if (!isThere && !placeholder) return
  view.dispatch({
    effects: [...(isThere ? [] : [StateEffect.appendConfig.of(placeholderField)]), changePlaceholder.of(placeholder)],
  })
}
