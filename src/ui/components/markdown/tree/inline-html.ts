/*
 * Splits one HTML node into texts, images and links. Comments and the tags around responsive
 * pictures are cut out first, then a scanner walks over the remaining tags. A tag that can't be
 * converted isn't treated specially: it stays in the stretch of text that the next converted tag,
 * or the end, closes.
 */
import type { Html, Image, Link, Text } from 'mdast'
import { createTagScanner, readAttribute } from './html-tags.ts'
import type { WorkBudget } from './work-budget.ts'

/**
 * The nodes that stand for a piece of HTML. Images and links become real ones, comments go, and everything else stays
 * text, as it was written.
 */
export function convertInlineHtml(node: Html, budget?: WorkBudget): (Text | Image | Link)[] {
  // Comments go first, so tags inside them are never converted. Of `<picture><source
  // srcset="a"><img src="b"></picture>` only the `img` is left.
  const html = [
    [/<!--/g, '-->'],
    [/<\/?picture\b/gi, '>'],
    [/<source\b/gi, '>'],
  ].reduce((text, [start, end]) => cutOut(text, start as RegExp, end as string, budget), node.value)

  const nodes: (Text | Image | Link)[] = []
  let textStart = 0
  const appendText = (end: number) => {
    if (end > textStart) nodes.push({ type: 'text', value: cut(html, textStart, end, budget) })
  }
  const tags = createTagScanner()
  budget?.spend(html.length)
  for (let tag = tags.exec(html); tag; tag = tags.exec(html)) {
    if (!tag[3]) continue
    const converted = tag[1]!.toLowerCase() === 'img' ? readImage(tag) : readAnchor(html, tag, budget)
    if (!converted) continue
    appendText(tag.index)
    budget?.enterNode(0)
    nodes.push(converted.node)
    // Moves the scanner behind the whole link, so its inside isn't read again. In `a <a
    // href="u">b</a> c` the tag starts at 2 and the link ends at 19, where the next text begins.
    textStart = tags.lastIndex = converted.end
  }
  appendText(html.length)
  return budget?.wrapArray(nodes) ?? nodes
}

function readImage(tag: RegExpExecArray): { node: Image; end: number } | undefined {
  const url = readAttribute(tag[2] ?? '', 'src')
  if (!url) return undefined
  return { node: { type: 'image', url, alt: readAttribute(tag[2]!, 'alt') ?? '' }, end: tag.index + tag[0].length }
}

function readAnchor(
  html: string,
  tag: RegExpExecArray,
  budget: WorkBudget | undefined,
): { node: Link; end: number } | undefined {
  const url = readAttribute(tag[2] ?? '', 'href')
  if (!url) return undefined
  const textStart = tag.index + tag[0].length
  const closing = /<\/a\s*>/gi
  closing.lastIndex = textStart
  const match = closing.exec(html)
  // Without a match, all the rest was read for nothing.
  budget?.spend((match?.index ?? html.length) - textStart)
  if (!match) return undefined
  const text = html.slice(textStart, match.index).trim()
  // Markup inside the anchor becomes plain letters of the link's text; an empty anchor shows its
  // address.
  return { node: { type: 'link', url, children: [{ type: 'text', value: text || url }] }, end: closing.lastIndex }
}

/** Takes out everything from each match of `start` to the next `end`; what never ends stays. */
function cutOut(text: string, start: RegExp, end: string, budget: WorkBudget | undefined): string {
  budget?.spend(text.length)
  const kept: string[] = []
  let keptEnd = 0
  for (let match = start.exec(text); match; match = start.exec(text)) {
    const close = text.indexOf(end, start.lastIndex)
    // If no end follows here, none follows a later start either, so the search can stop.
    if (close < 0) break
    kept.push(text.slice(keptEnd, match.index))
    keptEnd = start.lastIndex = close + end.length
  }
  return keptEnd === 0 ? text : kept.join('') + text.slice(keptEnd)
}

const cut = (text: string, start: number, end: number, budget: WorkBudget | undefined) =>
  budget ? budget.slice(text, start, end) : text.slice(start, end)
