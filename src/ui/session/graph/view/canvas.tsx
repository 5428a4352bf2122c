/*
 * Draws a laid-out agent graph on a canvas that can be panned and zoomed, and moves the camera by
 * itself until the person takes over. `GraphCanvas` lays the graph out and hands the layout to
 * `useGraphCamera`, which gives back the area worth drawing; cards and edges outside of it are
 * skipped. Transforms of the zoom library renew that area when the view leaves it, and a new
 * layout runs the automatic fit or follow. The `seen` ref remembers the last framing and whether
 * the person has moved since, and these automatic steps depend on it.
 */
import { Maximize, ZoomIn, ZoomOut } from 'lucide-react'
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState, type KeyboardEvent } from 'react'
import { TransformComponent, TransformWrapper, type ReactZoomPanPinchRef } from 'react-zoom-pan-pinch'
import { IconButton, IconToggleButton } from '#ui/components/primitives/button/icon-button.tsx'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { AgentGraph, AgentGraphNode } from '../model/graph.ts'
import { layoutGraphTree, type GraphBounds, type GraphLayout, type GraphOrientation } from '../model/layout.ts'
import { neighbourOf, type GraphDirection } from '../model/selection.ts'
import {
  decideAutoFit,
  decideFollow,
  fitBounds,
  hasArea,
  isFramed,
  isInside,
  isUndersized,
  panInto,
  readableScale,
  smallestScale,
  viewOf,
  type GraphCamera,
} from './camera.ts'
import styles from './graph.module.css'
import { NodeCard, toNodeCardModel } from './node-card.tsx'

export interface GraphCanvasProps {
  graph: AgentGraph
  orientation: GraphOrientation
  /** When this changes, the whole graph is framed anew. */
  fitKey: string
  /**
   * When off, `frameLayout` treats the camera as if the person had moved it, and neither following
   * nor framing on a resize takes place.
   */
  autoZoom: boolean
  followTree: boolean
  /**
   * Has an effect only together with `autoZoom`, while nothing is selected and the person hasn't
   * moved the camera.
   */
  zoomOnResize: boolean
  selectedId: string | null
  onSelect: (id: string | null) => void
  /** Called by a second press or Enter, which folds or unfolds the node. */
  onActivate: (id: string) => void
}

const moveMs = 200
/** Cards are drawn up to this share of the view's size outside of it, so that a small move draws none anew. */
const overscan = 0.5
/**
 * Five minutes, counted back from the graph's `sampledAt` and not from the current clock.
 */
const fadedAfterMs = 5 * 60_000
const dragPx = 4

export function GraphCanvas(props: GraphCanvasProps) {
  const { graph, orientation, selectedId, onSelect, onActivate } = props
  const t = useTranslation()
  const layout = useMemo(() => layoutGraphTree(graph, orientation), [graph, orientation])
  const camera = useGraphCamera(props, layout)
  const { control, surface, drawn, showsAll, showNode, onTransform, onPersonMoves } = camera
  // Filled in the capture phase, so a handler further in that stops the event can't keep the press
  // from being recorded.
  const pressedAt = useRef({ x: 0, y: 0 })

  // Counts as the person's own move, or the next layout could frame the graph anew and undo the
  // zoom.
  const zoom = (way: 'zoomIn' | 'zoomOut') => {
    onPersonMoves()
    void control.current?.[way]()
  }
  const nodeOf = (target: EventTarget) => (target as Element).closest<HTMLElement>('[data-node]')?.dataset.node
  // An undefined id, such as that of the first node in an empty graph, leaves selection and camera
  // as they are.
  const select = (id: string | undefined, takesFocus = false) => {
    if (id === undefined) return
    onSelect(id)
    showNode(id)
    // A card far from the camera isn't drawn, so the focus waits until `showNode` has brought the camera near.
    if (takesFocus) requestAnimationFrame(() => findCard(surface.current, id)?.focus({ preventScroll: true }))
  }
  // Arrows start from the focused card, or else from the selected one. With neither, they select
  // the first node.
  const onKeyDown = (event: KeyboardEvent) => {
    const direction = directions[orientation][event.key]
    const id = nodeOf(event.target) ?? selectedId
    // Other keys, and arrows with Alt, Ctrl or Meta, leave here before `preventDefault`, so the
    // browser still handles them.
    if (!direction || event.altKey || event.ctrlKey || event.metaKey) return
    event.preventDefault()
    select(id === null ? graph.nodes[0]?.id : neighbourOf(graph, id, direction), true)
  }

  return (
    <div
      ref={surface}
      role="group"
      aria-label={t('agentGraph.title')}
      className={styles.canvas}
      onKeyDown={onKeyDown}
      onPointerDownCapture={({ clientX: x, clientY: y }) => void (pressedAt.current = { x, y })}
      onClick={({ target, clientX, clientY, detail }) => {
        // A press at (100, 100) with a click at (103, 103) gives about 4.2, which is over `dragPx`
        // and so a drag.
        const moved = Math.hypot(clientX - pressedAt.current.x, clientY - pressedAt.current.y)
        // A key's click has no place (`detail` is 0). A pointer that has moved has dragged the canvas.
        if (detail > 0 && moved > dragPx) return
        const id = nodeOf(target)
        if (id === undefined) return
        if (id === selectedId) onActivate(id)
        else select(id)
      }}
    >
      <TransformWrapper
        ref={control}
        limitToBounds={false}
        disablePadding
        minScale={smallestScale}
        maxScale={2}
        doubleClick={{ disabled: true }}
        onTransform={onTransform}
        onPanningStart={() => {
          onPersonMoves()
          surface.current?.toggleAttribute('data-panning', true)
        }}
        onPanningStop={() => surface.current?.toggleAttribute('data-panning', false)}
        onWheelStart={onPersonMoves}
        onPinchStart={onPersonMoves}
      >
        <TransformComponent wrapperClass={styles.surface!} contentClass={styles.moved!}>
          <div className={styles.content}>
            <GraphEdges graph={graph} layout={layout} orientation={orientation} drawn={drawn} />
            <GraphCards graph={graph} layout={layout} drawn={drawn} selectedId={selectedId} />
          </div>
        </TransformComponent>
      </TransformWrapper>
      <div className={styles.zoom}>
        <IconButton label={t('imageViewer.zoomOut')} onClick={() => zoom('zoomOut')}>
          <ZoomOut aria-hidden />
        </IconButton>
        <IconToggleButton label={t('agentGraph.control.fit')} pressed={showsAll} onClick={camera.toggleAll}>
          <Maximize aria-hidden />
        </IconToggleButton>
        <IconButton label={t('imageViewer.zoomIn')} onClick={() => zoom('zoomIn')}>
          <ZoomIn aria-hidden />
        </IconButton>
      </div>
    </div>
  )
}

/**
 * Children lie to the right in the horizontal layout and below in the vertical one, so the arrows
 * swap their roles with it.
 */
const directions: Record<GraphOrientation, Record<string, GraphDirection>> = {
  horizontal: { ArrowLeft: 'parent', ArrowRight: 'child', ArrowUp: 'previous', ArrowDown: 'next' },
  vertical: { ArrowUp: 'parent', ArrowDown: 'child', ArrowLeft: 'previous', ArrowRight: 'next' },
}

/**
 * Ids are escaped, since a quote or backslash in one would break the selector. A card that isn't
 * drawn can't be found.
 */
const findCard = (surface: HTMLElement | null, id: string) =>
  surface?.querySelector<HTMLElement>(`[data-node="${CSS.escape(id)}"]`)

/**
 * Holds everything that moves the camera. The transform itself lives in the zoom library and is
 * read back through `control` when needed, so no second copy can disagree with it.
 */
function useGraphCamera(props: GraphCanvasProps, layout: GraphLayout) {
  const { graph, fitKey, autoZoom, followTree, zoomOnResize, selectedId } = props
  const control = useRef<ReactZoomPanPinchRef>(null)
  const surface = useRef<HTMLDivElement>(null)
  // Null until the surface can first be measured, and `isSeen` lets nothing be drawn before then.
  const [drawnArea] = useState(() => createPageValue<GraphBounds | null>(null))
  const drawn = usePageValue(drawnArea)
  /** The person wants the whole graph in view, even if its cards can't be read. */
  const [showsAll, setShowsAll] = useState(false)
  // A ref, as changing it must not render anything. `fitKey` starts as null, so the first layout
  // counts as a changed key.
  const seen = useRef({
    fitKey: null as string | null,
    userMoved: false,
    /** The node that the camera follows. */
    anchor: null as AgentGraphNode | null,
    framed: null as GraphBounds | null,
  })

  // Null before the zoom library is mounted or while the surface has no width or height. Callers
  // then leave the camera alone.
  const readCamera = (): GraphCamera | null => {
    const { width, height } = surface.current?.getBoundingClientRect() ?? {}
    const state = control.current?.instance.state
    return state && width && height
      ? { x: state.positionX, y: state.positionY, scale: state.scale, width, height }
      : null
  }
  // Renews the drawn area only when the view leaves it. A view from 0 to 800 gives an area from
  // -400 to 1200, so a pan by 300 draws nothing anew.
  const keepDrawn = (camera: GraphCamera | null) => {
    if (!camera) return
    const view = viewOf(camera)
    const known = drawnArea.read()
    if (known && isInside(view, known)) return
    const [w, h] = [(view.maxX - view.minX) * overscan, (view.maxY - view.minY) * overscan]
    drawnArea.set({ minX: view.minX - w, minY: view.minY - h, maxX: view.maxX + w, maxY: view.maxY + h })
  }
  const moveTo = ({ x, y, scale }: { x: number; y: number; scale: number }, animates: boolean) =>
    void control.current?.setTransform(x, y, scale, animates ? moveMs : 0)
  const leastScaleOf = (all: boolean) => (all ? smallestScale : readableScale)
  /** Moves the camera to what is going on, or else to what happened last. */
  const frame = (animates: boolean, all = showsAll) => {
    // False tells `frameLayout` that nothing was framed, so it doesn't record the key and a later
    // run can try again.
    const camera = readCamera()
    if (!camera || !hasArea(layout.bounds)) return false
    const anchor = findLiveAnchor(graph, seen.current.anchor)
    // The `!` relies on a layout with an area having at least one node, as `findLatest` gives null
    // only for an empty list.
    const focus = boundsOfNode(layout, (anchor ?? findLatest(graph.nodes))!.id) ?? layout.bounds
    // Framing gives the camera back to the automatic moves. Without a live node there is no
    // anchor, and `framed` becomes null too.
    Object.assign(seen.current, { userMoved: false, anchor, framed: anchor && focus })
    moveTo(fitBounds(layout.bounds, focus, camera, leastScaleOf(all)), animates)
    return true
  }
  // Keeps the scale, and moves only if `panInto` gives a place. A node that the layout doesn't
  // hold changes nothing.
  const showNode = (id: string) => {
    const camera = readCamera()
    const bounds = boundsOfNode(layout, id)
    const place = camera && bounds && panInto(bounds, camera)
    if (place) moveTo({ ...place, scale: camera.scale }, true)
  }

  // An effect event reads the current selection and `showsAll` without being triggered by them, so
  // selecting a card doesn't start a fit.
  const frameLayout = useEffectEvent(() => {
    const camera = readCamera()
    if (!camera || !hasArea(layout.bounds)) return
    // Comes before any decision, so that cards are drawn even if the camera stays where it is.
    keepDrawn(camera)
    const { current } = seen
    const keyChanged = current.fitKey !== fitKey
    const step = decideAutoFit({
      keyChanged,
      userMoved: current.userMoved || !autoZoom,
      defersToSelection: selectedId !== null,
      alreadyFramed: isFramed(layout.bounds, camera, leastScaleOf(showsAll)),
      undersized: isUndersized(layout.bounds, camera),
    })
    // A new key jumps to its place, while a later fit for the same key glides. The key is recorded
    // only once the framing has worked.
    if (step === 'record-key' || ((step === 'fit-explicit' || step === 'fit-follow') && frame(!keyChanged))) {
      current.fitKey = fitKey
    }
    if (step !== 'leave') return

    const anchor = findLiveAnchor(graph, current.anchor)
    const bounds = anchor && boundsOfNode(layout, anchor.id)
    const follow = decideFollow({
      enabled: autoZoom && followTree && !current.userMoved && selectedId === null,
      anchor: anchor?.id ?? null,
      lastAnchor: current.anchor?.id ?? null,
      frameKeyChanged: keyChanged,
      bounds,
      framed: current.framed,
    })
    // Leaves before the anchor is recorded, so the next layout is compared with the same earlier
    // anchor.
    if (follow === 'wait' || follow === 'hold') return
    // If the node is already in view, the camera rests and only the record below changes.
    if (follow === 'focus' && bounds && !isInside(bounds, viewOf(camera))) frame(true)
    current.anchor = follow === 'reset' ? null : anchor
    current.framed = follow === 'reset' ? null : bounds
  })
  // Runs before the browser paints, whereas a plain effect could first show the new layout under
  // the old camera.
  useLayoutEffect(() => frameLayout(), [layout, fitKey, autoZoom, followTree])

  const onResize = useEffectEvent(() => {
    // The pane that opens for a selected card takes its room from the graph, and could cover the card.
    if (selectedId !== null) showNode(selectedId)
    else if (zoomOnResize && autoZoom && !seen.current.userMoved) frame(false)
    // A larger surface shows more of the graph even without a camera move, so the drawn area is
    // checked in either case.
    keepDrawn(readCamera())
  })
  useEffect(() => {
    const observer = new ResizeObserver(() => onResize())
    observer.observe(surface.current!)
    return () => observer.disconnect()
  }, [])

  return {
    control,
    surface,
    drawn,
    showsAll,
    // `showsAll` still has its old value in this closure, so `frame` is given the new one
    // directly.
    toggleAll: () => {
      setShowsAll(!showsAll)
      frame(true, !showsAll)
    },
    showNode,
    onTransform: () => keepDrawn(readCamera()),
    // Marks the camera as the person's until `frame` next succeeds and clears the mark.
    onPersonMoves: () => {
      seen.current.userMoved = true
      setShowsAll(false)
    },
  }
}

function boundsOfNode({ rects }: GraphLayout, id: string): GraphBounds | null {
  const rect = rects.get(id)
  return rect ? { minX: rect.x, minY: rect.y, maxX: rect.x + rect.w, maxY: rect.y + rect.h } : null
}

/**
 * A missing time counts as 0, and on a tie the later node in the list wins.
 */
const findLatest = (nodes: readonly AgentGraphNode[]) =>
  nodes.reduce<AgentGraphNode | null>(
    (latest, node) => ((latest?.lastActivityAt ?? 0) > (node.lastActivityAt ?? 0) ? latest : node),
    null,
  )

/**
 * Finds the node that is active now. Of several active sessions, the followed one is kept, or the camera would never
 * rest.
 */
function findLiveAnchor({ nodes, byId, childrenOf }: AgentGraph, followed: AgentGraphNode | null) {
  const isLive = (id: string) => byId.get(id)?.onLivePath === true
  // Keeps only the ends of live paths. If A, B and C are live in a chain, C remains, as the other
  // two have a live child.
  const live = nodes.filter(({ id }) => isLive(id) && !childrenOf.get(id)?.some(isLive))
  const own = live.filter(({ taskId, sessionId }) => taskId === followed?.taskId && sessionId === followed.sessionId)
  return findLatest(own.length > 0 ? own : live)
}

interface DrawnGraph {
  graph: AgentGraph
  layout: GraphLayout
  drawn: GraphBounds | null
}

const isSeen = (layout: GraphLayout, drawn: GraphBounds | null, id: string): boolean => {
  const bounds = boundsOfNode(layout, id)
  if (!bounds || !drawn) return false
  return (
    bounds.minX <= drawn.maxX && bounds.maxX >= drawn.minX && bounds.minY <= drawn.maxY && bounds.maxY >= drawn.minY
  )
}

function GraphCards({ graph, layout, drawn, selectedId }: DrawnGraph & { selectedId: string | null }) {
  const t = useTranslation()
  // Remembers the graph before this one, so that cards of new nodes can enter. Both start out the
  // same, so nothing enters on the first drawing.
  const [known, setKnown] = useState({ graph, before: graph })
  // Setting state while rendering makes React render again at once, and the comparison keeps that
  // from repeating.
  if (known.graph !== graph) setKnown({ graph, before: known.graph })
  return graph.nodes
    .filter(({ id }) => isSeen(layout, drawn, id))
    .map((node) => (
      <NodeCard
        key={node.id}
        model={toNodeCardModel(node, t)}
        rect={layout.rects.get(node.id)!}
        selected={node.id === selectedId}
        entering={!known.before.byId.has(node.id)}
        faded={!node.onLivePath && (node.lastActivityAt ?? 0) < graph.sampledAt - fadedAfterMs}
      />
    ))
}

function GraphEdges({ graph, layout, orientation, drawn }: DrawnGraph & { orientation: GraphOrientation }) {
  // Joins the curves into two strings, so the SVG holds two paths however many edges there are.
  const { still, live } = useMemo(() => {
    const paths = { still: '', live: '' }
    for (const { fromId, toId } of graph.edges) {
      const [from, to] = [layout.rects.get(fromId), layout.rects.get(toId)]
      // One end in the drawn area is enough, so that a line can lead off to a card that isn't
      // drawn.
      if (!from || !to || !(isSeen(layout, drawn, fromId) || isSeen(layout, drawn, toId))) continue
      paths[graph.byId.get(toId)?.onLivePath ? 'live' : 'still'] +=
        orientation === 'horizontal'
          ? curve(from.x + from.w, from.y + from.h / 2, to.x, to.y + to.h / 2, true)
          : curve(from.x + from.w / 2, from.y + from.h, to.x + to.w / 2, to.y, false)
    }
    return paths
  }, [graph, layout, orientation, drawn])
  return (
    <svg aria-hidden className={styles.edges}>
      <path d={still} />
      <path d={live} data-live />
    </svg>
  )
}

/**
 * Puts both control points halfway, each level with its own end, so the line leaves and arrives
 * straight. From (0, 0) to (100, 40) the horizontal form is `M0 0C50 0 50 40 100 40`.
 */
function curve(x1: number, y1: number, x2: number, y2: number, isHorizontal: boolean): string {
  const [middleX, middleY] = [(x1 + x2) / 2, (y1 + y2) / 2]
  const bend = isHorizontal ? `${middleX} ${y1} ${middleX} ${y2}` : `${x1} ${middleY} ${x2} ${middleY}`
  return `M${x1} ${y1}C${bend} ${x2} ${y2}`
}
