import { EditorView } from '@codemirror/view'

/** The editor takes its font and colours from the place that it stands in. */
export const composerEditorTheme = EditorView.theme({
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { maxHeight: '220px', overflowY: 'auto', fontFamily: 'inherit', lineHeight: 'inherit' },
  '.cm-content': { padding: '0.25rem', caretColor: 'currentColor', cursor: 'text' },
  '.cm-content[aria-readonly=true]': { cursor: 'default' },
  '.cm-line': { padding: '0' },
  '.cm-placeholder': { color: 'oklch(var(--content-subtle))' },
})
