import { EditorView } from '@codemirror/view'

/** Makes the editor use the font and colours of the element around it. */
export const composerEditorTheme = EditorView.theme({
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': {
    // In a low window, or above an on-screen keyboard, the button that sends stays in view below a long prompt.
    maxHeight: 'clamp(4.5rem, var(--keyboard-viewport-height, 100dvh) - 15.5rem, 220px)',
    overflowY: 'auto',
    fontFamily: 'inherit',
    lineHeight: 'inherit',
  },
  '.cm-content': { padding: '0.25rem', caretColor: 'currentColor', cursor: 'text' },
  '.cm-content[aria-readonly=true]': { cursor: 'default' },
  '.cm-line': { padding: '0' },
  '.cm-placeholder': { color: 'oklch(var(--content-subtle))' },
})
