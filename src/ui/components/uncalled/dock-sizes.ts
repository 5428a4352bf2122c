import type { DockviewApi } from 'dockview-react'
import { sum, type DockAxis, type ViewExtent } from '../dock/sash-metrics.ts'

/** A panel as the page declares it. Each has a group of its own, and all lie along one axis. */
export interface DockPanelDescriptor {
  id: string
  /** It shares what the fixed panels leave. */
  flex?: boolean
  /** The limits of a flexible panel. */
  size?: Partial<ViewExtent>
  rememberSize?: boolean
  onSizeChange?: (px: number) => void
  /** Missing for a panel that can't be hidden. */
  hidden?: boolean
}

/** By panel id. */
export type DockSizes = Readonly<Record<string, number>>

export interface RememberedDockSizes {
  signature: string
  sizes: DockSizes
}

const signatureOf = (panels: readonly DockPanelDescriptor[]) =>
  JSON.stringify(panels.map(({ id, flex = false }) => [id, flex]))

const currentSize = (layout: DockviewApi, id: string, axis: DockAxis) => layout.getPanel(id)?.group.api[axis]

const isSize = (px: number | undefined): px is number => px !== undefined && Number.isFinite(px) && px > 0

function collectSizes(panels: readonly DockPanelDescriptor[], sizeOf: (id: string) => number | undefined): DockSizes {
  const entries = panels.map(({ id }) => [id, sizeOf(id)] as const)
  return Object.fromEntries(entries.filter((entry): entry is [string, number] => isSize(entry[1])))
}

/** What `restoreDockSizes` takes the next time. */
export function rememberDockSizes(
  layout: DockviewApi,
  panels: readonly DockPanelDescriptor[],
  axis: DockAxis,
): RememberedDockSizes {
  const shown = panels.filter(({ hidden }) => !hidden)
  return { signature: signatureOf(panels), sizes: collectSizes(shown, (id) => currentSize(layout, id, axis)) }
}

/** The sizes of fixed panels and the weights of flexible ones, for a layout that was just read from its stored form. */
export function restoreDockSizes(
  layout: DockviewApi,
  panels: readonly DockPanelDescriptor[],
  axis: DockAxis,
  remembered: RememberedDockSizes,
): { sizes: DockSizes; weights: DockSizes } {
  if (remembered.signature !== signatureOf(panels)) return { sizes: {}, weights: {} }
  const kept = collectSizes(panels, (id) => layout.getPanel(id) && remembered.sizes[id])
  const remembering = panels.filter(({ flex, rememberSize, onSizeChange }) => !flex && (rememberSize || onSizeChange))
  const sizes = collectSizes(remembering, (id) => kept[id])

  const flexible = panels.filter(({ flex }) => flex)
  if (!flexible.some(({ id }) => id in kept) || flexible.some(({ hidden }) => hidden)) return { sizes, weights: {} }
  const current = collectSizes(flexible, (id) => currentSize(layout, id, axis))
  const known = Object.values(current)
  return { sizes, weights: known.length < 2 ? {} : collectSizes(flexible, (id) => (current[id] ?? 0) / sum(known)) }
}

/** The size that each shown panel is to have. A flexible panel without a weight gets the mean of the others'. */
export function computeDockSizes(
  layout: DockviewApi,
  panels: readonly DockPanelDescriptor[],
  fixedSizeOf: (panel: DockPanelDescriptor) => number | undefined,
  axis: DockAxis,
  weights: DockSizes,
): DockSizes {
  const shown = panels.filter(({ hidden }) => !hidden)
  const sizes: Record<string, number> = {}
  let room = layout[axis]
  for (const panel of shown.filter(({ flex }) => !flex)) {
    const px = fixedSizeOf(panel)
    if (px !== undefined) sizes[panel.id] = px
    room -= px ?? currentSize(layout, panel.id, axis) ?? 0
  }
  if (layout[axis] <= 0) return sizes

  const flexible = shown.filter(({ flex }) => flex)
  const given = flexible.map(({ id }) => weights[id]).filter(isSize)
  const usualWeight = given.length > 0 ? sum(given) / given.length : 1
  const sharers = flexible.map(({ id, size }) => {
    const weight = weights[id]
    return { id, min: size?.min ?? 0, max: size?.max ?? Infinity, weight: isSize(weight) ? weight : usualWeight }
  })
  return { ...sizes, ...shareRoom(room, sharers) }
}

/** Panels whose limits cost or free the most room are held at them, and the others share the rest anew. */
function shareRoom(room: number, sharers: readonly (ViewExtent & { id: string; weight: number })[]): DockSizes {
  const totalWeight = sum(sharers.map(({ weight }) => weight))
  const shares = sharers.map((sharer) => {
    const fair = (room * sharer.weight) / totalWeight
    const px = Math.max(sharer.min, Math.min(sharer.max, fair))
    return { ...sharer, px, excess: px - fair }
  })
  const pressure = Math.sign(sum(shares.map(({ excess }) => excess)))
  const held = pressure === 0 ? shares : shares.filter(({ excess }) => Math.sign(excess) === pressure)
  const free = shares.filter((share) => !held.includes(share))

  // Rounding the running total loses no pixel.
  let before = 0
  const sizes: Record<string, number> = {}
  for (const { id, px } of held) {
    sizes[id] = Math.round(before + px) - Math.round(before)
    before += px
  }
  return free.length === 0 ? sizes : { ...sizes, ...shareRoom(room - Math.round(before), free) }
}
