import type { OrderAnchor } from '#common/tasks/organising.ts'
import { suppressNextClick } from '#ui/shell/hooks/suppress-next-click.ts'
import type { DragPlan } from '../rules/drag-plan.ts'
import { isPillTarget } from '../rules/drop-keys.ts'
import { scrollAtEdges } from './auto-scroll.ts'
import { createDragGhost, type DragGhost } from './drag-ghost.ts'
import {
  stepDrag,
  type DragCommand,
  type DragEvent,
  type DragInput,
  type DragState,
  type Point,
} from './drag-machine.ts'
import { createDragMarks } from './drag-marks.ts'
import { dashboardDragStore } from './drag-store.ts'
import { findDropAnchor, type AnchorRules } from './drop-anchor.ts'
import { cardId, createFloatingDropLine, type FloatingDropLine } from './drop-line.ts'
import { followFinger } from './follow-finger.ts'
import { createHitFinder } from './hit-finder.ts'

export interface DragControllerOptions extends AnchorRules {
  /** What the list scrolls in. */
  scroller: () => HTMLElement | null
  /** Whether a card can be lifted now. */
  canLift: (taskId: string) => boolean
  plan: (taskId: string, originKey: string) => DragPlan | undefined
  /** Whether the ghost leaves what is under the pointer free. */
  ghostBeside: () => boolean
  onLift: (taskId: string) => void
  /** `focusedId`: the card that had the focus before the drag took it. */
  onDrop: (plan: DragPlan, key: string, via: DragInput, anchor: OrderAnchor | null, focusedId: string | null) => void
  onRefused: (taskId: string, key: string) => void
  /** A finger has held a card and let it go without moving. */
  onRest: (taskId: string) => void
}

/** What a press on a card is for itself. */
const ownPresses = 'button, input, textarea, select, [contenteditable], [role=checkbox], [data-drag-ignore]'
/** Without scrolling for so long, a list rests. */
const scrollRestMs = 100
/** While it doesn't rest, what lies under the pointer is looked up this often: it costs as much as new rows do. */
const scrollLookMs = 50

interface DragGesture {
  pointerId: number
  point: Point
  grab: Point
  card: HTMLElement
  pressTarget: Element
  plan?: DragPlan
  ghost?: DragGhost
  line?: FloatingDropLine
  focusedId: string | null
  /** Drawn right after the lift. */
  bar: Element | null
  board: HTMLElement | null
  /** When it was last looked up what lies under the pointer, and what scrolls there. */
  lookedAt: number
  scroller: HTMLElement | null
  /** Ends what the gesture has begun. */
  cleanups: AbortController
}

const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')

/** Turns presses on the cards below `root` into drags. Answers what ends it. */
export function createDashboardDragController(root: HTMLElement, options: DragControllerOptions): () => void {
  let state: DragState = { phase: 'idle' }
  let gesture: DragGesture | null = null
  let holdTimer: ReturnType<typeof setTimeout> | undefined
  /** Runs while the list moves below the pointer. */
  let scrollTimer: ReturnType<typeof setTimeout> | undefined
  let frame = 0
  /** The event with which the browser is told that the finger is ours. */
  let ownCancel: Event | undefined
  const listeners = new AbortController()
  const store = dashboardDragStore
  const marks = createDragMarks(root)
  const hits = createHitFinder(root, scheduleFrame)

  const findCard = (taskId: string) =>
    root.querySelector<HTMLElement>(`[data-stage-card="${CSS.escape(taskId)}"]:not([data-stage-carried])`)

  /** Where a drop on the target would put the cards among the others. */
  function dropAnchorAt(key: string | null): OrderAnchor | null {
    if (!gesture?.plan || key === null) return null
    return findDropAnchor(root, { plan: gesture.plan, key, y: gesture.point.y }, options)
  }

  /** A list that scrolls draws its cards anew. */
  function markCarried(): void {
    for (const taskId of gesture?.plan?.taskIds ?? []) {
      const card = findCard(taskId)
      if (card) marks.markCarried(card)
    }
  }

  function setOver(key: string | null): void {
    if (!gesture) return
    // Which card lies below the pointer changes with each frame then. A drop still finds its place.
    const rests = scrollTimer === undefined
    const overAnchor = rests ? dropAnchorAt(key) : null
    const card = rests && !isPillTarget(key ?? '') ? hits.last.element?.closest('[data-stage-card]') : null
    const hovered = card ? { taskId: hits.last.hoveredId!, box: card.getBoundingClientRect() } : null
    // What reads the layout comes before what changes it, or the browser would lay out the page twice for each frame.
    gesture.line?.place(key !== null && overAnchor ? { key, anchor: overAnchor } : null)
    store.setOver({ overKey: key, overAnchor, ...(!isPillTarget(key ?? '') && { hovered }) })
    marks.markTarget(key, gesture.plan)
  }

  function scrollerAtPoint(): HTMLElement | null {
    const { element } = hits.last
    if (element?.closest('[data-drop-bar]')) return null
    const column =
      element?.closest<HTMLElement>('[data-column-scroller]') ??
      element?.closest('[data-drop-key]')?.querySelector<HTMLElement>('[data-column-scroller]')
    return column ?? options.scroller()
  }

  /** The pointer may rest while the list scrolls below it. */
  function scheduleFrame(): void {
    if (frame !== 0) return
    frame = requestAnimationFrame((now) => {
      frame = 0
      if (!gesture || state.phase !== 'lifted') return
      const { point } = gesture
      markCarried()
      if (scrollTimer === undefined || now - gesture.lookedAt >= scrollLookMs) {
        gesture.lookedAt = now
        feed({ kind: 'move', isDown: true, hitKey: hits.look(point).key, ...point })
        if (!gesture) return
        gesture.scroller = scrollerAtPoint()
      }
      gesture.bar ??= document.querySelector('[data-drop-bar]')
      if (scrollAtEdges(point, gesture)) scheduleFrame()
      // After all that reads the layout.
      gesture.ghost?.moveTo(point)
    })
  }

  function noteScroll(): void {
    clearTimeout(scrollTimer)
    scrollTimer = setTimeout(() => {
      scrollTimer = undefined
      scheduleFrame()
    }, scrollRestMs)
    scheduleFrame()
  }

  function liftCard(current: DragGesture, command: DragCommand & { kind: 'lift' }): boolean {
    const { originKey, taskId, via } = command
    const plan = options.plan(taskId, originKey)
    const card = findCard(taskId)
    if (!plan || !card) return false
    current.plan = plan
    const { signal } = current.cleanups
    getSelection()?.removeAllRanges()
    if (via === 'touch') {
      navigator.vibrate?.(10)
      window.addEventListener(
        'contextmenu',
        (event) => {
          event.preventDefault()
          event.stopPropagation()
        },
        { capture: true, signal },
      )
      const { pointerId } = current
      ownCancel = new PointerEvent('pointercancel', { bubbles: true, pointerId, pointerType: 'touch', isPrimary: true })
      current.pressTarget.dispatchEvent(ownCancel)
    }
    document.addEventListener('scroll', noteScroll, { capture: true, passive: true, signal })
    window.addEventListener(
      'keydown',
      (event) => {
        if (event.key !== 'Escape') return
        event.preventDefault()
        event.stopPropagation()
        feed({ kind: 'cancel', isDown: via === 'pointer' })
      },
      { capture: true, signal },
    )
    current.ghost = createDragGhost({
      card,
      pointerId: current.pointerId,
      others: plan.taskIds.length - 1,
      grab: current.grab,
      beside: options.ghostBeside(),
      reducedMotion: reducedMotion.matches,
    })
    current.ghost.moveTo(current.point)
    current.line = createFloatingDropLine(root)
    const focused = document.activeElement?.closest<HTMLElement>('[data-stage-card]')?.dataset.stageCard
    if (focused !== undefined && plan.taskIds.includes(focused) && document.activeElement instanceof HTMLElement) {
      document.activeElement.blur()
      current.focusedId = focused
    }
    store.movePointer(current.point)
    store.startDrag({
      taskId,
      taskIds: plan.taskIds.includes(taskId) ? plan.taskIds : [taskId],
      originKey,
      overKey: command.overKey,
      overAnchor: null,
      hovered: null,
      plan,
    })
    markCarried()
    options.onLift(taskId)
    scheduleFrame()
    return true
  }

  function endGesture(): void {
    const current = gesture
    gesture = null
    clearTimeout(holdTimer)
    clearTimeout(scrollTimer)
    scrollTimer = undefined
    cancelAnimationFrame(frame)
    frame = 0
    if (!current) return
    current.cleanups.abort()
    current.line?.remove()
    marks.clear()
    hits.reset()
    if (current.plan) store.endDrag()
  }

  /** After a press of Escape the button is still down, and its release would click what lies there. */
  function awaitRelease(): void {
    const waiting = new AbortController()
    const signal = AbortSignal.any([waiting.signal, listeners.signal])
    for (const name of ['pointerup', 'pointercancel']) {
      const end = () => {
        waiting.abort()
        feed({ kind: 'release', hitKey: null, accepts: false })
      }
      window.addEventListener(name, end, { capture: true, signal })
    }
  }

  function runDragCommand(command: DragCommand): void {
    const current = gesture
    switch (command.kind) {
      case 'startHoldTimer':
        holdTimer = setTimeout(
          () => gesture && feed({ kind: 'timer', hitKey: hits.look(gesture.point).key }),
          command.ms,
        )
        return
      case 'clearHoldTimer':
        clearTimeout(holdTimer)
        return
      case 'lift':
        if (current && !liftCard(current, command)) {
          state = { phase: 'idle' }
          endGesture()
        }
        return
      case 'setOver':
        setOver(command.key)
        return
      case 'drop': {
        const { key, taskId, via } = command
        if (!current?.plan) return
        const anchor = dropAnchorAt(key)
        endGesture()
        options.onDrop(current.plan, key, via, anchor, current.focusedId)
        current.ghost?.settle(() => findCard(taskId))
        return
      }
      case 'refused':
        options.onRefused(command.taskId, command.key)
        return
      case 'cancel':
      case 'rest': {
        const { taskId } = command
        const ghost = current?.ghost
        const focusedId = current?.focusedId
        endGesture()
        store.requestReveal(focusedId ?? taskId, { focus: command.kind === 'cancel', locate: false })
        if (command.kind === 'cancel') ghost?.settle(() => findCard(taskId))
        else {
          ghost?.remove()
          options.onRest(taskId)
        }
        if (state.phase === 'spent') awaitRelease()
        return
      }
      case 'swallowClick':
        suppressNextClick()
    }
  }

  function feed(event: DragEvent): void {
    const step = stepDrag(state, event)
    state = step.state
    step.commands.forEach(runDragCommand)
    if (state.phase === 'idle') endGesture()
  }

  function movePointer(point: Point, isDown: boolean): void {
    if (!gesture) return
    gesture.point = point
    if (state.phase !== 'lifted' || !isDown) feed({ kind: 'move', isDown, hitKey: hits.look(point).key, ...point })
    if (!gesture || state.phase !== 'lifted') return
    store.movePointer(point)
    scheduleFrame()
  }
  function release(point: Point): void {
    if (gesture) gesture.point = point
    gesture?.ghost?.moveTo(point)
    const hitKey = state.phase === 'lifted' ? hits.look(point).key : null
    if (state.phase === 'lifted') feed({ kind: 'move', isDown: true, hitKey, ...point })
    feed({ kind: 'release', hitKey, accepts: hitKey !== null && (gesture?.plan?.targets.has(hitKey) ?? false) })
  }

  function press(event: PointerEvent): void {
    const { button, clientX: x, clientY: y, isPrimary, pointerId, pointerType, target } = event
    if (state.phase !== 'idle' || !isPrimary || button !== 0 || !(target instanceof Element)) return
    if (event.shiftKey || event.ctrlKey || event.metaKey || event.altKey || target.closest(ownPresses)) return
    const card = target.closest<HTMLElement>('[data-stage-card]')
    const originKey = card?.closest<HTMLElement>('[data-drop-key]')?.dataset.dropKey
    if (!card || originKey === undefined || !options.canLift(cardId(card))) return
    const { left, top } = card.getBoundingClientRect()
    const input = pointerType === 'touch' ? 'touch' : 'pointer'
    gesture = {
      pointerId,
      point: { x, y },
      grab: { x: x - left, y: y - top },
      card,
      pressTarget: target,
      focusedId: null,
      bar: null,
      board: root.querySelector<HTMLElement>('[data-board]'),
      lookedAt: 0,
      scroller: null,
      cleanups: new AbortController(),
    }
    const current = gesture
    const { signal } = current.cleanups
    const on = (name: 'pointermove' | 'pointerup' | 'pointercancel', act: (event: PointerEvent) => void) =>
      window.addEventListener(
        name,
        (each) => {
          if (each.pointerId === pointerId && each !== ownCancel && gesture === current) act(each)
        },
        { capture: true, signal },
      )
    if (input === 'touch') {
      followFinger(
        { target, pressed: current.point, signal },
        {
          isOurs: () => state.phase === 'lifted',
          onMove: (point) => movePointer(point, true),
          onEnd: release,
          onCancel: () => feed({ kind: 'cancel', isDown: false }),
        },
      )
      // The browser scrolls, and the finger is its own.
      on('pointercancel', () => state.phase === 'pressed' && feed({ kind: 'cancel', isDown: false }))
    } else {
      on('pointermove', ({ buttons, clientX, clientY }) => movePointer({ x: clientX, y: clientY }, (buttons & 1) === 1))
      on('pointerup', ({ clientX, clientY }) => release({ x: clientX, y: clientY }))
      on('pointercancel', () => feed({ kind: 'cancel', isDown: false }))
    }
    feed({ kind: 'press', input, taskId: cardId(card), originKey, x, y })
  }

  const { signal } = listeners
  root.addEventListener('pointerdown', press, { signal })
  // A press on a card drags it, and selects no text on its way.
  document.addEventListener('selectstart', (event) => state.phase !== 'idle' && event.preventDefault(), { signal })
  // Without one that may say no, the browser scrolls on its own as soon as a finger is down.
  root.addEventListener('touchmove', () => {}, { passive: false, signal })
  return () => {
    listeners.abort()
    if (state.phase === 'lifted') gesture?.ghost?.remove()
    state = { phase: 'idle' }
    endGesture()
  }
}
