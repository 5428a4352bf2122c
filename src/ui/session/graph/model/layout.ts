/*
 * Gives each node of a graph a rectangle and finds the bounds around them all. `place` walks each
 * tree depth first and moves one shared cursor along the axis across the ranks: leaves take up
 * room there, and parents are centred once their children are placed. Orientation only decides
 * which axis is which.
 */
import type { AgentGraph, AgentGraphNodeKind } from './graph.ts'

export type GraphOrientation = 'horizontal' | 'vertical'

export interface GraphRect {
  x: number
  y: number
  w: number
  h: number
}

export interface GraphBounds {
  minX: number
  minY: number
  maxX: number
  maxY: number
}

export interface GraphLayout {
  rects: ReadonlyMap<string, GraphRect>
  bounds: GraphBounds
}

const small = { w: 196, h: 40 }
const sizes: Record<AgentGraphNodeKind, { w: number; h: number }> = {
  task: { w: 220, h: 52 },
  session: { w: 220, h: 52 },
  turn: { w: 220, h: 52 },
  attention: { w: 220, h: 52 },
  call: small,
  cluster: small,
  tool: small,
  file: { w: 180, h: 34 },
}

/** The distances between leaves, between the children of one parent, and between trees. */
const gaps = {
  horizontal: { leaf: 8, sibling: 4, root: 32, rank: 272 },
  vertical: { leaf: 12, sibling: 8, root: 48, rank: 104 },
}

const noBounds: GraphBounds = { minX: 0, minY: 0, maxX: 0, maxY: 0 }

/** Lays the tree out: each depth has its own rank, and each parent stands in the middle of its children. */
export function layoutGraphTree(graph: AgentGraph, orientation: GraphOrientation = 'horizontal'): GraphLayout {
  const gap = gaps[orientation]
  const isHorizontal = orientation === 'horizontal'
  const rects = new Map<string, GraphRect>()
  // The next free position across the ranks. All calls of `place` share it, so children must be
  // placed in order.
  let cursor = 0

  /** Places a subtree, and answers the centre of its root across the ranks. */
  const place = (id: string): number => {
    const node = graph.byId.get(id)
    if (!node) return cursor
    const { w, h } = sizes[node.kind]
    const extent = isHorizontal ? h : w
    const children = graph.childrenOf.get(id) ?? []
    let centre: number
    if (children.length === 0) {
      centre = cursor + extent / 2
      cursor += extent + gap.leaf
    } else {
      const start = cursor
      const centres = children.map((child, index) => {
        if (index > 0) cursor += gap.sibling
        return place(child)
      })
      const middle = (centres[0]! + centres.at(-1)!) / 2
      // A parent may be larger than its children together, so it reserves at least its own extent.
      // A turn of 52 above one call of 40 moves the cursor from 48 to 60.
      cursor = Math.max(cursor, start + extent + gap.leaf)
      const first = start + extent / 2
      // Keeps the parent inside its own strip. In that example the middle is 20, but the parent
      // would then start at -6, so the centre becomes 26.
      centre = Math.min(Math.max(middle, first), Math.max(first, cursor - gap.leaf - extent / 2))
    }
    const rank = node.depth * gap.rank
    rects.set(id, isHorizontal ? { x: rank, y: centre - h / 2, w, h } : { x: centre - w / 2, y: rank, w, h })
    return centre
  }

  const roots = graph.nodes.filter(({ parentId }) => parentId === undefined)
  for (const [index, { id }] of roots.entries()) {
    if (index > 0) cursor += gap.root
    place(id)
  }
  return { rects, bounds: boundsOf(rects.values()) }
}

export function boundsOf(rects: Iterable<GraphRect>): GraphBounds {
  // The first rectangle sets the start values; starting from zeros would stretch the bounds to the
  // origin.
  let bounds: GraphBounds | undefined
  for (const { x, y, w, h } of rects) {
    const { minX, minY, maxX, maxY } = bounds ?? { minX: x, minY: y, maxX: x, maxY: y }
    bounds = {
      minX: Math.min(minX, x),
      minY: Math.min(minY, y),
      maxX: Math.max(maxX, x + w),
      maxY: Math.max(maxY, y + h),
    }
  }
  return bounds ?? noBounds
}
