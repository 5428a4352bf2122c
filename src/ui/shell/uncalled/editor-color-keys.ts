/** For each colour of an editor's theme, the keys of a highlighter's style that give it; the first one present counts. */
export const editorColorKeys = {
  'editor.lineHighlightBackground': ['editor.active_line.background'],
  'editor.selectionBackground': ['element.selected'],
  'editor.findMatchBackground': ['search.match_background'],
  'editor.findMatchHighlightBackground': ['search.match_background'],
  'editorBracketMatch.background': ['editor.document_highlight.bracket_background'],
  'editorError.foreground': ['error'],
  'editorWarning.foreground': ['warning'],
  'editorInfo.foreground': ['info'],
  'editorHint.foreground': ['hint'],
  'gitDecoration.addedResourceForeground': ['created', 'terminal.ansi.green'],
  'gitDecoration.deletedResourceForeground': ['deleted', 'terminal.ansi.red'],
  'gitDecoration.modifiedResourceForeground': ['modified', 'terminal.ansi.blue'],
} as const satisfies Record<string, readonly string[]>
