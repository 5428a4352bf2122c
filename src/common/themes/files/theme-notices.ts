/** What a theme file says that was ignored or read as something else, though the file loaded. */
export type ThemeNotice =
  | { kind: 'newer-version' }
  | { kind: 'unknown-key'; key: string }
  | { kind: 'renamed-token'; from: string; to: string }
  | { kind: 'dropped-syntax' }
  | { kind: 'unknown-base'; base: string }

/** A notice in English, for agents, which write themes too. Pages show notices through their message keys. */
export function themeNoticeText(notice: ThemeNotice): string {
  switch (notice.kind) {
    case 'newer-version':
      return 'The file says it is a newer format than 2; fields this version does not know are ignored. Use schemaVersion 2.'
    case 'unknown-key':
      return `Unknown key "${notice.key}" was ignored. Remove it or check its spelling.`
    case 'renamed-token':
      return `"${notice.from}" was renamed to "${notice.to}". Use the new name.`
    case 'dropped-syntax':
      return 'syntax.tokenColors is the format 1 TextMate form and was not applied, so code uses the default syntax colors. Write the colors as syntax.tokens and set schemaVersion 2.'
    case 'unknown-base':
      return `syntax.base "${notice.base}" is not a bundled highlights theme, so code uses Orvane's colors instead. Check the name (for example github-dark), or remove syntax.base.`
  }
}
