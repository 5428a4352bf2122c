/*
 * Turns a markdown tree into the pieces that are spoken. Blocks are walked in document order and
 * appended to the caller's list: paragraphs and headings with their own words, code, tables and
 * equations as a short phrase from `SpeechPhrases`. The inline part flattens formatting into one
 * string and calls itself for nested nodes.
 */
import type { Nodes, PhrasingContent } from 'mdast'

/** A piece of a reply as it is spoken. */
export interface SpeechSegment {
  kind: 'prose' | 'code' | 'diff' | 'table' | 'equation'
  text: string
}

/** What is said in place of code, tables and the like, in the person's language. */
export interface SpeechPhrases {
  codeBlock: (lines: number) => string
  diff: (lines: number) => string
  table: (rows: number) => string
  equation: string
  linkTo: (target: string) => string
}

const diffLanguages = new Set(['diff', 'patch'])

/** Appends what is spoken of one markdown node to `segments`. */
export function markdownBlockToSpeech(node: Nodes, phrases: SpeechPhrases, segments: SpeechSegment[]): void {
  const append = (kind: SpeechSegment['kind'], text: string) => {
    // Blank text makes no segment, for example a paragraph that holds only an image without a
    // description.
    if (text.trim() !== '') segments.push({ kind, text })
  }
  switch (node.type) {
    case 'paragraph':
    case 'heading':
      return append('prose', childrenToSpeech(node.children, phrases))
    case 'code': {
      // Splitting an empty string would give one line, so empty code is counted as 0 apart.
      const lines = node.value === '' ? 0 : node.value.split('\n').length
      const isDiff = diffLanguages.has(node.lang?.toLowerCase() ?? '')
      return isDiff ? append('diff', phrases.diff(lines)) : append('code', phrases.codeBlock(lines))
    }
    case 'table':
      // The first row is the header: a table node with 4 rows is announced as 3.
      return append('table', phrases.table(Math.max(0, node.children.length - 1)))
    case 'math':
      return append('equation', phrases.equation)
    case 'footnoteDefinition':
      return
    default:
      // Lists, quotes and other containers are spoken through their children. Blocks without
      // children, such as raw HTML or a rule, stay silent.
      if ('children' in node) for (const child of node.children) markdownBlockToSpeech(child, phrases, segments)
  }
}

const childrenToSpeech = (children: readonly PhrasingContent[], phrases: SpeechPhrases) =>
  children.map((child) => markdownInlineToSpeech(child, phrases)).join('')

export function markdownInlineToSpeech(node: PhrasingContent, phrases: SpeechPhrases): string {
  switch (node.type) {
    case 'text':
    case 'inlineCode':
      return node.value
    case 'inlineMath':
      return phrases.equation
    case 'break':
      return ' '
    case 'image':
    case 'imageReference':
      return node.alt ?? ''
    case 'link': {
      const text = childrenToSpeech(node.children, phrases)
      // A link that shows its bare address is announced by its site, since a whole address is
      // tedious to hear.
      return text === node.url ? phrases.linkTo(siteOf(node.url)) : text
    }
    default:
      return 'children' in node ? childrenToSpeech(node.children, phrases) : ''
  }
}

/**
 * An address that can't be parsed, or that has no host, is returned unchanged.
 */
const siteOf = (address: string) => URL.parse(address)?.host.replace(/^www\./, '') || address
