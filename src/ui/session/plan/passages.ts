import { createTextPlaces, toLiveRange } from '#ui/session/transcript/search/text-places.ts'
import { walkSearchableText } from '#ui/session/transcript/search/walk-text.ts'

/** Line breaks of the source, and those between blocks, are no part of what a person selects. */
export const foldSpace = (text: string): string => text.replace(/\s+/g, ' ').trim()

/** Where the passages stand in a document; one that isn't there any more has no place. */
export function findPassages(root: Element, quotes: readonly string[]): (Range | undefined)[] {
  const nodes: { node: Text; text: string; gap: string }[] = []
  walkSearchableText(root, (node) => nodes.push({ node, text: node.data, gap: '' }))
  const places = createTextPlaces(nodes)
  /** The document without any space, and the place of each of its characters. */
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

/** Where the passage ends, from the top of what a scrolled box holds. */
export const bottomIn = (box: Element, range: Range): number =>
  range.getBoundingClientRect().bottom - box.getBoundingClientRect().top + box.scrollTop
