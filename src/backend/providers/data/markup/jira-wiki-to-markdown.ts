import type { Code, Heading, List, Paragraph, PhrasingContent, RootContent } from 'mdast'
import { parseInline } from './jira-inline.ts'
import { parseTable } from './jira-tables.ts'
import { ParkedNodes } from './parked-nodes.ts'
import { maxInlineNodes, serializeMarkdown } from './serialize.ts'

/**
 * The longest text that is converted. Jira itself allows 32,767 characters. Each parked node takes one of 131,072
 * reserved characters, and this is well below that.
 */
const maxMarkupLength = 40_000
const maxPaddingCells = 5_000

/** Converts Jira's wiki markup to Markdown. What is too large, or can't be converted, is answered as it came. */
export function jiraWikiToMarkdown(markup: string): string {
  if (markup.trim() === '' || markup.length > maxMarkupLength) return markup
  try {
    const parked = new ParkedNodes()
    const lines = cutOutCode(parked.parkReservedCharacters(markup.replace(/\r\n?/g, '\n')), parked)
    return serializeMarkdown({ type: 'root', children: parseBlocks(lines, parked) })
  } catch {
    // The unconverted text is still better to read than none.
    return markup
  }
}

/** Splits a text into lines. Blocks of code become nodes between them, and code within a line is parked. */
function cutOutCode(markup: string, parked: ParkedNodes): (string | Code)[] {
  const pieces: (string | Code)[] = []
  const opening = /(?<!\\)\{(code|noformat)(?::([^{}\n]{0,200}))?\}/g
  const neverClosed = new Set<string>()
  let [text, done] = ['', 0]
  for (let found = opening.exec(markup); found; found = opening.exec(markup)) {
    const tag = `{${found[1]}}`
    const closing = neverClosed.has(tag) ? -1 : markup.indexOf(tag, opening.lastIndex)
    if (closing < 0) {
      neverClosed.add(tag)
      continue
    }
    const value = parked.restoreAsText(markup.slice(opening.lastIndex, closing))
    const before = markup.slice(done, found.index)
    const beginsLine = before.slice(before.lastIndexOf('\n') + 1).trim() === '' && (done === 0 || before.includes('\n'))
    text += before
    done = opening.lastIndex = closing + tag.length
    // Inline code has no lines, so code of several is a block wherever it begins.
    if ((beginsLine && /^[ \t]*(\n|$)/.test(markup.slice(done, done + 200))) || value.trim().includes('\n')) {
      pieces.push(text, {
        type: 'code',
        lang: found[1] === 'code' ? languageOf(found[2]) : null,
        value: value.replace(/^\n|\n$/g, ''),
      })
      text = ''
    } else if (value.trim()) {
      text += parked.park({ type: 'inlineCode', value: value.trim() })
    }
  }
  return [...pieces, text + markup.slice(done)].flatMap<string | Code>((piece) =>
    typeof piece === 'string' ? piece.split('\n') : piece,
  )
}

/**
 * The language of `{code:java}` or `{code:title=A|language=java}`. `math` is left out, because pages would render it as
 * a formula.
 */
function languageOf(parameters = ''): string | null {
  const language = /(?:^|\|)(?:language=)?([\w+#.-]+)(?=\||$)/.exec(parameters)?.[1]
  return language && language.toLowerCase() !== 'math' ? language : null
}

function parseBlocks(lines: (string | Code)[], parked: ParkedNodes): RootContent[] {
  const blocks: RootContent[] = []
  const budget = { cells: maxPaddingCells }
  /** The lists that are open, the outermost first. */
  let lists: List[] = []
  const running: PhrasingContent[] = []

  const endParagraph = () => blocks.push(...toParagraphs(running.splice(0)))
  const add = (...nodes: RootContent[]) => {
    endParagraph()
    lists = []
    blocks.push(...nodes)
  }
  const addListItem = (marker: string, content: PhrasingContent[]) => {
    endParagraph()
    const ordered = marker.endsWith('#')
    const depth = Math.min(marker.length, lists.length + 1)
    lists = lists.slice(0, depth)
    if (lists[depth - 1]?.ordered !== ordered) {
      const list: List = { type: 'list', ordered, spread: false, children: [] }
      const siblings: RootContent[] = lists[depth - 2]?.children.at(-1)?.children ?? blocks
      siblings.push(list)
      lists[depth - 1] = list
    }
    lists[depth - 1]!.children.push({ type: 'listItem', spread: false, children: toParagraphs(content) })
  }
  const isRow = (line: string | Code | undefined): line is string =>
    typeof line === 'string' && line.trimStart().startsWith('|')

  for (let at = 0; at < lines.length; at++) {
    const source = lines[at]!
    if (typeof source !== 'string') {
      add(source)
      continue
    }
    const line = source.trim()
    const [, marker = '', rest = ''] = /^(h[1-6]\.|bq\.|[*#]+|-)\s+(.*)$/s.exec(line) ?? []
    if (line === '') add()
    else if (isRow(line)) {
      const rows = [line]
      while (isRow(lines[at + 1])) rows.push((lines[++at] as string).trim())
      const table = parseTable(rows, parked, budget)
      add(...(table ? [table] : toParagraphs(rows.flatMap((row) => [lineBreak, ...parked.restore(row)]).slice(1))))
    } else if (/^-{4,}$/.test(line)) add({ type: 'thematicBreak' })
    else if (marker.startsWith('h')) {
      const [first, ...overflow] = toParagraphs(parseInline(rest, parked, { isOneLine: true }))
      add(
        { type: 'heading', depth: Number(marker[1]) as Heading['depth'], children: first?.children ?? [] },
        ...overflow,
      )
    } else if (marker === 'bq.') add({ type: 'blockquote', children: toParagraphs(parseInline(rest, parked)) })
    else if (marker) addListItem(marker, parseInline(rest, parked))
    else {
      const nodes = parseInline(line, parked)
      if (nodes.length === 0) endParagraph()
      else lists = []
      if (running.length > 0) running.push(lineBreak)
      for (const node of nodes) running.push(node)
    }
  }
  endParagraph()
  return blocks
}

const lineBreak: PhrasingContent = { type: 'break' }

function toParagraphs(nodes: PhrasingContent[]): Paragraph[] {
  return Array.from({ length: Math.ceil(nodes.length / maxInlineNodes) }, (_, index) => ({
    type: 'paragraph',
    // At a paragraph's edge, a break would show as a backslash.
    children: nodes
      .slice(index * maxInlineNodes, (index + 1) * maxInlineNodes)
      .filter(({ type }, at, { length }) => type !== 'break' || (at > 0 && at < length - 1)),
  }))
}
