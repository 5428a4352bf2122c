const coverAttribute = 'data-cover'
const aboveCoversAttribute = 'data-cover-above'

/** Attributes of what lies over any cover, and so stays in reach beside it. */
export const overCovers = { [coverAttribute]: '' }

interface CoverEntry {
  cover: Element
  aboveCovers: boolean
  marked: Set<Element>
  observer: MutationObserver
}

const entries = new Set<CoverEntry>()

/**
 * While a cover takes the whole window, the rest of the page can be neither reached nor read out; that holds for what
 * the page adds meanwhile, too. What belongs to the cover must therefore be drawn in it: see `LayerContainerContext`.
 *
 * Other covers stay as they are, unless this one opened above them. Answers the function that undoes it.
 */
export function markOutsideCover(cover: Element, aboveCovers = false): () => void {
  const wasCover = cover.hasAttribute(coverAttribute)
  const wasAboveCovers = cover.hasAttribute(aboveCoversAttribute)
  cover.setAttribute(coverAttribute, '')
  if (aboveCovers) cover.setAttribute(aboveCoversAttribute, '')

  const entry: CoverEntry = {
    cover,
    aboveCovers,
    marked: new Set(),
    observer: new MutationObserver(() => applyCoverMarks(entry)),
  }
  entries.add(entry)
  entries.forEach(applyCoverMarks)

  return () => {
    entry.observer.disconnect()
    entries.delete(entry)
    for (const element of entry.marked) unmark(entry, element)
    if (!wasCover) cover.removeAttribute(coverAttribute)
    if (aboveCovers && !wasAboveCovers) cover.removeAttribute(aboveCoversAttribute)
    entries.forEach(applyCoverMarks)
  }
}

function applyCoverMarks(entry: CoverEntry): void {
  entry.observer.disconnect()
  for (const element of entry.marked) if (!element.isConnected) unmark(entry, element)

  const coverSelector = `[${entry.aboveCovers ? aboveCoversAttribute : coverAttribute}]`
  const containers: Element[] = [document.body]
  // The list grows while it is walked: by every element that has a cover somewhere inside.
  for (const container of containers) {
    for (const element of container.children) {
      if (element.matches(coverSelector)) unmark(entry, element)
      else if (element.querySelector(coverSelector)) {
        unmark(entry, element)
        containers.push(element)
      } else mark(entry, element)
    }
    entry.observer.observe(container, { childList: true })
  }
}

/** Who holds an element inert. One that was inert before isn't ours to free. */
const holders = new WeakMap<Element, { entries: Set<CoverEntry>; wasInert: boolean }>()

function mark(entry: CoverEntry, element: Element): void {
  entry.marked.add(element)
  const holder = holders.get(element) ?? { entries: new Set(), wasInert: element.hasAttribute('inert') }
  holders.set(element, holder)
  holder.entries.add(entry)
  element.toggleAttribute('inert', true)
}

function unmark(entry: CoverEntry, element: Element): void {
  entry.marked.delete(element)
  const holder = holders.get(element)
  if (!holder?.entries.delete(entry) || holder.entries.size > 0) return
  holders.delete(element)
  element.toggleAttribute('inert', holder.wasInert)
}
