/* The docking layout tells of its sashes and views only by its markup. All that we rely on of it stands here. */
import type { DockviewApi } from 'dockview-react'

export type DockAxis = 'width' | 'height'

/** In pixels. */
export interface ViewExtent {
  min: number
  max: number
}

export type ExtentOfView = (view: HTMLElement, index: number, axis: DockAxis) => ViewExtent | undefined

export interface SashMetrics extends ViewExtent {
  /** The view before the sash, counted from 0. */
  index: number
  axis: DockAxis
  orientation: 'vertical' | 'horizontal'
  position: number
}

export const sashSelector = '.dv-sash'
const splitSelector = '.dv-split-view-container'
const viewSelector = '.dv-view'

const listViews = (split: Element) => [
  ...split.querySelectorAll<HTMLElement>(`:scope > .dv-view-container > ${viewSelector}`),
]

const axisOf = (split: Element): DockAxis => (split.classList.contains('dv-horizontal') ? 'width' : 'height')

export const isSashDisabled = (sash: Element): boolean =>
  sash.matches(`.dv-disabled, .dv-splitview-disabled > * > ${sashSelector}`)

export const sum = (numbers: readonly number[]): number => numbers.reduce((total, each) => total + each, 0)

const addExtents = (extents: readonly ViewExtent[]): ViewExtent => ({
  min: sum(extents.map(({ min }) => min)),
  max: sum(extents.map(({ max }) => max)),
})

export function readSashMetrics(sash: Element, extentOf: ExtentOfView): SashMetrics | undefined {
  const siblings = sash.parentElement
  const split = siblings?.parentElement
  if (!siblings || !split?.matches(splitSelector)) return undefined
  const views = listViews(split)
  const index = [...siblings.children].indexOf(sash)
  if (index > views.length - 2) return undefined

  const axis = axisOf(split)
  const sizes = views.map((view) => (axis === 'width' ? view.offsetWidth : view.offsetHeight))
  const extents = views.map((view, at) => extentOf(view, at, axis) ?? { min: 0, max: Infinity })
  const before = addExtents(extents.slice(0, index + 1))
  const after = addExtents(extents.slice(index + 1))
  const total = sum(sizes)
  const position = sum(sizes.slice(0, index + 1))
  return {
    index,
    axis,
    orientation: axis === 'width' ? 'vertical' : 'horizontal',
    position,
    // A window that is too small for the minimums has its sashes where they may not be.
    min: Math.min(position, Math.max(before.min, total - after.max)),
    max: Math.max(position, Math.min(before.max, total - after.min, total)),
  }
}

/** How small and how large a view may be, by the groups in it. */
export function viewExtent(layout: DockviewApi, view: HTMLElement, axis: DockAxis): ViewExtent | undefined {
  const isDirectlyInside = (element: Element) => element.closest(viewSelector) === view
  const group = layout.groups.find(({ element }) => isDirectlyInside(element))
  // The layout gives a hidden group no room, whatever it asks for.
  if (group && !group.api.isVisible) return { min: 0, max: 0 }
  if (group && axis === 'width') return { min: group.minimumWidth, max: group.maximumWidth }
  if (group) return { min: group.minimumHeight, max: group.maximumHeight }

  const split = view.querySelector(splitSelector)
  if (!split || !isDirectlyInside(split)) return undefined
  const inner = listViews(split).map((each) => viewExtent(layout, each, axis))
  if (!inner.every((extent) => extent !== undefined)) return undefined
  if (axisOf(split) === axis) return addExtents(inner)
  const shown = inner.filter(({ max }) => max > 0)
  if (shown.length === 0) return { min: 0, max: 0 }
  return { min: Math.max(...shown.map(({ min }) => min)), max: Math.min(...shown.map(({ max }) => max)) }
}
