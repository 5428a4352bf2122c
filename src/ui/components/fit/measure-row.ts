/*
 * Reads the width model of a row from its elements, which declare it so:
 *
 *   data-fit-part                     a flex row of further parts
 *   data-fit-hide-from, -show-from    a wrapper around one box, with data-fit-hidden while it is out of the row,
 *                                     data-fit-copy when its box stays laid out then, and data-fit-gap="0.25rem"
 *   data-fit-shrink-from              text, with a child data-fit-floor whose max-width is its floor
 *   data-fit-steps="0:12rem 2:32px"   its width from each stage on
 *   data-fit-caps="1:8rem 2:4rem"     its greatest width from each stage on
 *
 * Everything else is a leaf, in which these may stand at any depth.
 */
import {
  columnGap,
  findMaxWidth,
  insetWidth,
  marginWidth,
  parseLength,
  readRootFontSize,
  renderedWidth,
} from './box-sizes.ts'
import './measuring.css'
import { gapTotal, type FitPart, type FitTree, type StagedWidth, type WidthModel } from './width-model.ts'

export interface MeasuredRow {
  available: number
  tree: FitTree
  /** When one of these elements changes its size, the measurement is out of date. */
  observe: Element[]
}

interface MeasuringContext {
  root: Element
  observe: Element[]
  inHiddenCopy: boolean
  rootFontSize: number
}

/** `nowWidth` is what it takes of its row at this moment. */
type ReadPart = FitPart & { nowWidth: number }

const wrapper = '[data-fit-hide-from], [data-fit-show-from], [data-fit-copy]'
const staged = `${wrapper}, [data-fit-shrink-from], [data-fit-steps], [data-fit-caps]`

/** Nothing for a row that isn't laid out. @uncalled */
export const measureFitRow = (row: Element): MeasuredRow | undefined => measureFitRows([row])[0]

/** Two layouts, however many rows there are: one for their room, one with their content at its natural width. */
export function measureFitRows(rows: readonly Element[]): (MeasuredRow | undefined)[] {
  const rootFontSize = readRootFontSize()
  const rooms = rows.map((row) => ({ row, width: renderedWidth(row), inset: insetWidth(row) }))
  for (const row of rows) row.setAttribute('data-fit-measuring', '')
  try {
    return rooms.map(({ row, width, inset }) => {
      if (width <= 0) return undefined
      const context: MeasuringContext = { root: row, observe: [row], inHiddenCopy: false, rootFontSize }
      const tree = { gap: columnGap(row), items: readChildren(row, context) }
      return { available: width - inset, tree, observe: context.observe }
    })
  } finally {
    for (const row of rows) row.removeAttribute('data-fit-measuring')
  }
}

/** The children that take room in a row, or do so at another stage. */
function listFittingChildren(parent: Element): Element[] {
  return [...parent.children].flatMap((child) => {
    const { display, position } = getComputedStyle(child)
    if (display === 'none') return []
    if (display === 'contents') return listFittingChildren(child)
    const isFloating = position === 'absolute' || position === 'fixed'
    return isFloating && !child.hasAttribute('data-fit-hidden') ? [] : [child]
  })
}

const hasOwnText = (element: Element) =>
  [...element.childNodes].some((node) => node instanceof Text && node.data.trim() !== '')

/** Whether a box is measured as it is, because its width isn't just that of its children in a row. */
const isLeaf = (box: Element) => hasOwnText(box) || !getComputedStyle(box).display.endsWith('flex')

const readChildren = (parent: Element, context: MeasuringContext) =>
  listFittingChildren(parent).map((child) => readChild(child, context))

function readChild(element: Element, context: MeasuringContext): ReadPart {
  if (element.matches(wrapper)) return readFitPart(element, context)
  if (!context.inHiddenCopy) context.observe.push(element)
  return { model: readOwnModel(element, context), gap: marginWidth(element), nowWidth: renderedWidth(element) }
}

function readFitPart(element: Element, context: MeasuringContext): ReadPart {
  const box = element.firstElementChild ?? element
  const [only, second] = isLeaf(box) ? [] : listFittingChildren(box)
  const shownWidth = only && !second ? renderedWidth(only) + marginWidth(only) : renderedWidth(box)
  return {
    ...readWidthModel(element, context),
    nowWidth: element.hasAttribute('data-fit-hidden') ? 0 : shownWidth,
    gap: parseLength(element.getAttribute('data-fit-gap') ?? '', context.rootFontSize),
  }
}

function readWidthModel(element: Element, outer: MeasuringContext): Omit<FitPart, 'gap'> {
  const box = element.firstElementChild ?? element
  const isCopy = element.hasAttribute('data-fit-copy')
  if (isCopy || !outer.inHiddenCopy) outer.observe.push(box)
  const context = isCopy ? { ...outer, inHiddenCopy: true } : outer

  const items = isLeaf(box) ? [] : readChildren(box, context)
  const only = items.length === 1 ? items[0] : undefined
  const model: WidthModel =
    items.length === 0
      ? readLeaf(box, context)
      : only?.gap === 0
        ? only.model
        : { kind: 'row', items, gap: columnGap(element), inset: 0 }
  return {
    model,
    hideFrom: combine(Math.min, only?.hideFrom, findStage(element, 'data-fit-hide-from')),
    showFrom: combine(Math.max, only?.showFrom, findStage(element, 'data-fit-show-from')),
  }
}

const combine = (pick: (a: number, b: number) => number, a: number | undefined, b: number | undefined) =>
  a === undefined || b === undefined ? (a ?? b) : pick(a, b)

const findStage = (element: Element, attribute: string) =>
  element.hasAttribute(attribute) ? Number(element.getAttribute(attribute)) : undefined

function readOwnModel(element: Element, context: MeasuringContext): WidthModel {
  const natural = renderedWidth(element)
  const from = findStage(element, 'data-fit-shrink-from')
  if (from !== undefined) {
    const probe = element.querySelector('[data-fit-floor]')
    return { kind: 'shrink', natural, floor: (probe && findMaxWidth(probe)) ?? natural, from }
  }
  const steps = element.getAttribute('data-fit-steps')
  if (steps !== null) return { kind: 'steps', steps: parseStagedWidths(steps, context) }
  const caps = element.getAttribute('data-fit-caps')
  if (caps !== null) return { kind: 'capped', natural, caps: parseStagedWidths(caps, context) }
  if (!element.hasAttribute('data-fit-part') || isLeaf(element)) return readLeaf(element, context)
  return { kind: 'row', items: readChildren(element, context), gap: columnGap(element), inset: insetWidth(element) }
}

const parseStagedWidths = (text: string, { rootFontSize }: MeasuringContext): StagedWidth[] =>
  [...text.matchAll(/(\d+):(\S+)/g)].map(([, from, width = '']) => ({
    from: Number(from),
    width: parseLength(width, rootFontSize),
  }))

/** What the parts inside take now is taken off the leaf's width: the rest is the same at every stage. */
function readLeaf(leaf: Element, context: MeasuringContext): WidthModel {
  const width = renderedWidth(leaf)
  if (!leaf.querySelector(staged)) return { kind: 'fixed', width }

  const cap = findMaxWidth(leaf)
  // What its cap cuts off counts too.
  let base = width + Math.max(0, leaf.scrollWidth - leaf.clientWidth)
  const parts: FitPart[] = []
  const rows: { fixed: number; gap: number }[] = []
  const containers = [leaf]
  // The list grows while it is walked: by every element that has parts inside.
  for (const container of containers) {
    const row = { fixed: hasOwnText(container) ? 1 : 0, gap: columnGap(container) }
    let shownNow = 0
    for (const child of listFittingChildren(container)) {
      if (!child.matches(staged)) {
        row.fixed += 1
        if (child.querySelector(staged)) containers.push(child)
        continue
      }
      const part = readChild(child, context)
      parts.push({ ...part, row: rows.length })
      if (child.hasAttribute('data-fit-hidden')) continue
      shownNow += 1
      base -= part.nowWidth + part.gap
    }
    base -= gapTotal(row.gap, row.fixed + shownNow)
    rows.push(row)
  }
  return { kind: 'leaf', base, parts, rows, cap }
}
