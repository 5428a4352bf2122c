import { createTextPlaces, toLiveRange } from '#ui/session/transcript/search/text-places.ts'
import { walkSearchableText } from '#ui/session/transcript/search/walk-text.ts'

/** Makes each run of whitespace one space, because line breaks in the source aren't part of a selected text. */
export const foldSpace = (text: string): string => text.replace(/\s+/g, ' ').trim()

/** Finds the passages in a document. A passage that is no longer there is undefined. */
export function findPassages(root: Element, quotes: readonly string[]): (Range | undefined)[] {
  const nodes: { node: Text; text: string; gap: string }[] = []
  walkSearchableText(root, (node) => nodes.push({ node, text: node.data, gap: '' }))
  const places = createTextPlaces(nodes)
  /** The position of each character of the document that isn't whitespace. */
  const dense = [...places.text.matchAll(/\S/g)].map(({ index }) => index)
  const text = dense.map((place) => places.text[place]).join('')
  return quotes.map((quote) => {
    const needle = quote.replace(/\s+/g, '')
    const start = needle === '' ? -1 : text.indexOf(needle)
    if (start < 0) return undefined
    return toLiveRange(places.rangeOf(dense[start]!, dense[start + needle.length - 1]! + 1))
  })
}

export const holdsPoint = (range: Range, { clientX, clientY }: { clientX: number; clientY: number }): boolean =>
  [...range.getClientRects()].some(
    ({ left, right, top, bottom }) => clientX >= left && clientX <= right && clientY >= top && clientY <= bottom,
  )

/** The distance from the top of a scrolled box's content to the end of a passage. */
export const bottomIn = (box: Element, range: Range): number =>
  range.getBoundingClientRect().bottom - box.getBoundingClientRect().top + box.scrollTop
