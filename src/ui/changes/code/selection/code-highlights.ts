/** Names of the highlights in drawn code; the renderer gets their styles with its own. */
export const codeHighlights = {
  selection: 'orvane-code-selection',
  match: 'orvane-code-match',
  currentMatch: 'orvane-code-current-match',
} as const

type CodeHighlight = (typeof codeHighlights)[keyof typeof codeHighlights]

/** On a file whose lines aren't read: it has its height, and no line numbers that would be wrong. */
export const unreadAttribute = 'data-unread'

/** On a file whose last lines are drawn: the renderer, which has only a part of it, offers more. */
export const endedAttribute = 'data-ended'

/**
 * Code scrolls below the heads of its files and its line numbers, so they need a ground of their own. Changed words stand
 * on a stronger one than their line, and are written more strongly for it.
 */
export const codeViewStyles = `
  :host, [data-diffs-header], [data-diff], [data-file] { --diffs-bg: oklch(var(--surface-canvas)); }
  :host([${unreadAttribute}]) :is([data-column-number], [data-separator]) { visibility: hidden; }
  :host([${endedAttribute}]) [data-separator-last] { visibility: hidden; }
  [data-diff-span] span {
    color: color-mix(
      in oklab,
      light-dark(var(--diffs-token-light, var(--diffs-light)), var(--diffs-token-dark, var(--diffs-dark))) 80%,
      oklch(var(--content-strong))
    );
  }
  [data-utility-button] { background: oklch(var(--brand-fill)); color: oklch(var(--content-on-brand)); }
  ::highlight(${codeHighlights.selection}) { background: color-mix(in oklab, oklch(var(--brand)) 30%, transparent); }
  ::highlight(${codeHighlights.match}) { background: var(--syntax-editor-match); }
  ::highlight(${codeHighlights.currentMatch}) {
    background: oklch(var(--status-warning));
    color: oklch(var(--content-on-accent));
  }
  /* There nothing else tells added lines from removed ones. */
  @media (forced-colors: active) {
    [data-column-number]:is([data-line-type='change-addition'], [data-line-type='change-deletion'])::before {
      contain: none;
      width: auto;
      background: none;
      content: '+';
    }
    [data-column-number][data-line-type='change-deletion']::before { content: '−'; }
  }
`

/** Several views of code share the page's highlights. */
const rangesByName = new Map<CodeHighlight, Map<object, readonly AbstractRange[]>>()

/** Paints these texts for one owner, and none of those that it painted before. */
export function paintCode(name: CodeHighlight, owner: object, ranges: readonly AbstractRange[]): void {
  const byOwner = rangesByName.getOrInsertComputed(name, () => new Map())
  if (ranges.length === 0 && !byOwner.has(owner)) return
  if (ranges.length === 0) byOwner.delete(owner)
  else byOwner.set(owner, ranges)
  const highlight = new Highlight()
  for (const each of byOwner.values()) for (const range of each) highlight.add(range)
  highlight.priority = Object.values(codeHighlights).indexOf(name)
  if (highlight.size > 0) CSS.highlights.set(name, highlight)
  else CSS.highlights.delete(name)
}
