/**
 * Moves scroll offsets so that an element can be seen, once or for a while. `keepInView` works on
 * the scroller it is given and aligns again at each reported resize, until its timer, an input
 * event, the element's removal or its caller stops it. The other exports look for the scroller
 * themselves with `findAncestor`, which starts at the parent and so never answers the element
 * itself.
 */
const settleMs = 1500
const takeoverEvents = ['wheel', 'touchstart', 'pointerdown', 'keydown']

/** Holds a new element in view while the layout settles, or until the person takes over. Answers what stops it. */
export function keepInView(element: Element, scroller: Element, axis: 'x' | 'y'): () => void {
  const [edge, extent, scroll, client] =
    axis === 'x'
      ? (['left', 'width', 'scrollLeft', 'clientWidth'] as const)
      : (['top', 'height', 'scrollTop', 'clientHeight'] as const)
  function align() {
    const box = element.getBoundingClientRect()
    const start = box[edge] - scroller.getBoundingClientRect()[edge] + scroller[scroll]
    // The nearest edge; of an element that doesn't fit, its start.
    const target = Math.min(start, Math.max(scroller[scroll], start + box[extent] - scroller[client]))
    if (target !== scroller[scroll]) scroller[scroll] = target
  }
  // Taking the element out of the page shrinks its box to nothing, which is reported as a resize
  // too and ends the hold.
  const observer = new ResizeObserver(() => (element.isConnected ? align() : stop()))
  const timer = setTimeout(stop, settleMs)
  function stop() {
    observer.disconnect()
    clearTimeout(timer)
    for (const name of takeoverEvents) document.removeEventListener(name, stop, true)
  }
  // The scroller's own box keeps its size when its content grows, so the children are observed as
  // well; ones added later are not.
  for (const observed of [element, scroller, ...scroller.children]) observer.observe(observed)
  for (const name of takeoverEvents) document.addEventListener(name, stop, { capture: true, passive: true })
  if (element.isConnected) align()
  return stop
}

function findAncestor(
  { parentElement: parent }: Element,
  fits: (ancestor: HTMLElement) => boolean,
): HTMLElement | null {
  return parent && (fits(parent) ? parent : findAncestor(parent, fits))
}

export const findScrollParent = (element: Element): HTMLElement | null =>
  findAncestor(element, (ancestor) => ['auto', 'scroll'].includes(getComputedStyle(ancestor).overflowY))

const isScrollBox = (element: Element) => ['auto', 'scroll', 'overlay'].includes(getComputedStyle(element).overflowY)

/** What scrolls an element: a box inside the page, else the document. @uncalled */
export function scrollContainerOf(element: Element): HTMLElement | Document {
  const { body, documentElement } = element.ownerDocument
  const isRoot = (ancestor: Element | null) => ancestor === body || ancestor === documentElement
  const found = findAncestor(element, (ancestor) => isRoot(ancestor) || isScrollBox(ancestor))
  return found && !isRoot(found) ? found : element.ownerDocument
}

const canScroll = (element: Element) => element.scrollHeight > element.clientHeight && isScrollBox(element)

/** Unlike `scrollIntoView`, this moves one container and none around it. @uncalled */
export function scrollNearest(element: Element, mode: 'start' | 'nearest' = 'nearest'): void {
  const { top, bottom, width, height } = element.getBoundingClientRect()
  // An element without a box, such as a hidden one, measures zero everywhere and gives no position
  // to scroll to.
  if (width === 0 && height === 0) return
  const found = findAncestor(element, (ancestor) => ancestor === document.body || canScroll(ancestor))
  const container = found === document.body ? null : found
  const scroller = container ?? document.scrollingElement
  if (!scroller) return
  // `clientTop` leaves out the upper border. The page's own view starts at zero, as rectangles are
  // measured from there.
  const viewTop = container ? container.getBoundingClientRect().top + container.clientTop : 0
  const viewBottom = viewTop + scroller.clientHeight
  const [isAbove, isBelow] = [top < viewTop, bottom > viewBottom]
  // Neither edge outside means that it is visible whole; both outside means that it fills the view
  // already.
  if (mode !== 'start' && isAbove === isBelow) return
  const fits = height <= scroller.clientHeight
  // Takes the edge with the shorter way: with a view from 0 to 100, an element from 150 to 180
  // moves it by 80 to its end, while one from 150 to 450 doesn't fit and moves it by 150 to its
  // start.
  scroller.scrollTop += mode === 'start' || isAbove === fits ? top - viewTop : bottom - viewBottom
}
