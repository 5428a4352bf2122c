/** The names of the page's CSS highlights. */
export const highlightNames = {
  match: 'chat-search',
  active: 'chat-search-active',
  quote: 'chat-quote',
  spoken: 'chat-spoken',
} as const

let sheet: CSSStyleSheet | undefined

/** Adds the highlights' styles to a shadow root, which doesn't inherit the page's. */
export function adoptHighlightStyles(root: DocumentOrShadowRoot): void {
  if (!sheet) {
    sheet = new CSSStyleSheet()
    sheet.replaceSync(`
      ::highlight(${highlightNames.quote}) { background: color-mix(in oklab, oklch(var(--brand)) 22%, transparent); }
      ::highlight(${highlightNames.spoken}) { background: color-mix(in oklab, oklch(var(--status-info)) 25%, transparent); }
      ::highlight(${highlightNames.match}) { background: var(--syntax-editor-match); }
      ::highlight(${highlightNames.active}) {
        background: oklch(var(--status-warning));
        color: oklch(var(--content-on-accent));
      }
    `)
  }
  if (!root.adoptedStyleSheets.includes(sheet)) root.adoptedStyleSheets.push(sheet)
}

export const canHighlight = (): boolean => 'highlights' in CSS

type HighlightName = (typeof highlightNames)[keyof typeof highlightNames]

/**
 * The ranges of each highlight by the element around them, because several transcripts of the page share the
 * highlights.
 */
const rangesByName = new Map<HighlightName, Map<Element, readonly AbstractRange[]>>()

/** Sets the highlighted ranges in one element. Those of other elements stay. */
export function paintHighlight(name: HighlightName, root: Element, ranges: readonly AbstractRange[]): void {
  const byRoot = rangesByName.getOrInsertComputed(name, () => new Map())
  if (ranges.length === 0 && !byRoot.has(root)) return
  if (ranges.length === 0) byRoot.delete(root)
  else byRoot.set(root, ranges)
  if (byRoot.size === 0) {
    CSS.highlights.delete(name)
    return
  }
  adoptHighlightStyles(document)
  const highlight = new Highlight()
  for (const each of byRoot.values()) for (const range of each) highlight.add(range)
  CSS.highlights.set(name, highlight)
}
