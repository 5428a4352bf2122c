import type { OrderAnchor } from '#common/tasks/organising.ts'
import { suppressNextClick } from '#ui/shell/hooks/suppress-next-click.ts'
import { isChipTarget, isPillTarget } from '../rules/drop-keys.ts'
import type { DragPlan } from '../rules/drag-plan.ts'
import { edgeSpeed, scrollElement } from './auto-scroll.ts'
import { createDragGhost, type DragGhost } from './drag-ghost.ts'
import { stepDrag, type DragCommand, type DragEvent, type DragInput, type DragState } from './drag-machine.ts'
import { dashboardDragStore } from './drag-store.ts'
import { cardsIn, createFloatingDropLine, type FloatingDropLine } from './drop-line.ts'

interface Point {
  x: number
  y: number
}

export interface DragControllerOptions {
  /** What the list scrolls in. */
  scroller: () => HTMLElement | null
  /** Whether a card can be lifted now. */
  canLift: (taskId: string) => boolean
  /** The order of cards is the person's own. */
  isManual: () => boolean
  /** Another card can go next to this one. */
  isAnchor: (taskId: string) => boolean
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
/** The pill of a card takes the drag only once the pointer has rested on it. */
const pillRestMs = 250
/** Without scrolling for so long, a list rests. */
const scrollRestMs = 100
/** While it doesn't rest, what lies under the pointer is looked up this often: it costs as much as new rows do. */
const scrollLookMs = 50

interface DragGesture {
  pointerId: number
  touchId: number | null
  point: Point
  grab: Point
  card: HTMLElement
  pressTarget: Element
  plan?: DragPlan
  ghost?: DragGhost
  line?: FloatingDropLine
  focusedId: string | null
  pill: { key: string; since: number } | null
  /** Drawn right after the lift. */
  bar: Element | null
  board: HTMLElement | null
  /** When it was last looked up what lies under the pointer, and what scrolls there. */
  lookedAt: number
  scroller: HTMLElement | null
  /** They end what the gesture has begun. */
  cleanups: AbortController
}

interface Hit {
  key: string | null
  /** The card there. */
  hoveredId: string | null
  element: Element | null
}
const noHit: Hit = { key: null, hoveredId: null, element: null }

const cardId = (card: HTMLElement) => card.dataset.stageCard!
const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')

/** Turns presses on the cards below `root` into drags. Answers what ends it. */
export function createDashboardDragController(root: HTMLElement, options: DragControllerOptions): () => void {
  let state: DragState = { phase: 'idle' }
  let gesture: DragGesture | null = null
  let holdTimer: ReturnType<typeof setTimeout> | undefined
  let pillTimer: ReturnType<typeof setTimeout> | undefined
  /** Runs while the list moves below the pointer. */
  let scrollTimer: ReturnType<typeof setTimeout> | undefined
  let frame = 0
  /** The event with which the browser is told that the finger is ours. */
  let ownCancel: Event | undefined
  const marked = new Set<Element>()
  const carried = new Set<HTMLElement>()
  const listeners = new AbortController()
  const store = dashboardDragStore

  const findCard = (taskId: string) =>
    root.querySelector<HTMLElement>(`[data-stage-card="${CSS.escape(taskId)}"]:not([data-stage-carried])`)

  /** What lay under the pointer when it was last looked at. */
  let hit: Hit = noHit

  /** What lies under a point. A pill lets what is below it through until the pointer has rested there. */
  function hitTest({ x, y }: Point): Hit {
    let isInPill = false
    // All that lie there are only asked for where the uppermost is nothing of the list.
    const first = document.elementFromPoint(x, y)
    for (const element of first && root.contains(first) ? [first] : document.elementsFromPoint(x, y)) {
      const zone = element.closest<HTMLElement>('[data-drop-key]')
      const key = zone?.dataset.dropKey ?? null
      if (key !== null && isPillTarget(key)) {
        isInPill = true
        if (gesture && gesture.pill?.key !== key) {
          gesture.pill = { key, since: performance.now() }
          clearTimeout(pillTimer)
          pillTimer = setTimeout(scheduleFrame, pillRestMs)
        }
        const { hoveredId } = hit
        if (gesture?.pill && performance.now() - gesture.pill.since >= pillRestMs - 1)
          return { key, hoveredId, element }
        continue
      }
      if (!isInPill && gesture) gesture.pill = null
      if (element.closest('[data-drop-bar]')) return { key, hoveredId: null, element }
      if (!root.contains(element)) {
        // The drop bar's surroundings and other overlays of the drag don't hide the list.
        if (element === document.documentElement || element === document.body) break
        continue
      }
      const hoveredId = element.closest<HTMLElement>('[data-stage-card]')?.dataset.stageCard ?? null
      return { key, hoveredId, element }
    }
    return noHit
  }
  const look = (point: Point) => (hit = hitTest(point))

  function dropAnchorAt(key: string | null, y: number): OrderAnchor | null {
    const plan = gesture?.plan
    const verdict = key !== null && !isPillTarget(key) && !isChipTarget(key) ? plan?.verdicts.get(key) : undefined
    if (!plan || key === null || verdict?.kind !== 'accepts') return null
    if (!options.isManual() && verdict.drop.action.kind !== 'reorder') return null
    if (root.querySelector(`[data-drop-folded][data-drop-key="${CSS.escape(key)}"]`)) return null
    const dragged = new Set(plan.taskIds)
    const cards = cardsIn(root, key)
    const others = cards.filter((card) => !dragged.has(cardId(card)) && options.isAnchor(cardId(card)))
    const index = others.filter((card) => {
      const { height, top } = card.getBoundingClientRect()
      return top + height / 2 < y
    }).length
    const held = cards.findIndex((card) => cardId(card) === plan.taskId)
    const isAlone = plan.taskIds.length === 1 && held >= 0
    // Where the card comes from, nothing would change.
    if (isAlone && cards.slice(0, held).filter((card) => others.includes(card)).length === index) return null
    const [before, after] = [others[index - 1], others[index]]
    if (before) return { after: cardId(before) }
    return after ? { before: cardId(after) } : null
  }

  function markTarget(key: string | null): void {
    const verdict = key === null ? null : gesture?.plan?.verdicts.get(key)
    const zones =
      key !== null && verdict && !(verdict.kind === 'accepts' && verdict.drop.action.kind === 'reorder')
        ? root.querySelectorAll(`[data-drop-key="${CSS.escape(key)}"]`)
        : []
    const isOutermost = (zone: Element) =>
      zone.parentElement?.closest('[data-drop-key]')?.getAttribute('data-drop-key') !== key
    const wanted = new Set<Element>([...zones].filter(isOutermost))
    for (const element of marked) {
      if (!wanted.has(element)) element.removeAttribute('data-drop-over')
    }
    marked.clear()
    for (const element of wanted) {
      element.setAttribute('data-drop-over', verdict!.kind)
      marked.add(element)
    }
  }

  /** A list that scrolls draws its cards anew. */
  function markCarried(): void {
    for (const taskId of gesture?.plan?.taskIds ?? []) {
      const card = findCard(taskId)
      if (!card || carried.has(card)) continue
      card.dataset.stageCarried = ''
      carried.add(card)
    }
  }

  function setOver(key: string | null): void {
    if (!gesture) return
    // Which card lies below the pointer changes with each frame then. A drop still finds its place.
    const rests = scrollTimer === undefined
    const overAnchor = rests ? dropAnchorAt(key, gesture.point.y) : null
    const card = rests && !isPillTarget(key ?? '') ? hit.element?.closest('[data-stage-card]') : null
    const hovered = card ? { taskId: hit.hoveredId!, box: card.getBoundingClientRect() } : null
    // What reads the layout comes before what changes it, or the browser would lay out the page twice for each frame.
    gesture.line?.place(key !== null && overAnchor ? { key, anchor: overAnchor } : null)
    store.setOver({ overKey: key, overAnchor, ...(!isPillTarget(key ?? '') && { hovered }) })
    markTarget(key)
  }

  function scrollerAtPoint(): HTMLElement | null {
    const { element } = hit
    if (element?.closest('[data-drop-bar]')) return null
    const column =
      element?.closest<HTMLElement>('[data-column-scroller]') ??
      element?.closest('[data-drop-key]')?.querySelector<HTMLElement>('[data-column-scroller]')
    return column ?? options.scroller()
  }

  function autoScrollStep(current: DragGesture): boolean {
    const { board, point, scroller } = current
    let hasScrolled = false
    if (board) {
      const { left, right } = board.getBoundingClientRect()
      hasScrolled = scrollElement(board, { left: edgeSpeed(point.x, Math.max(left, 0), Math.min(right, innerWidth)) })
    }
    if (!scroller) return hasScrolled
    const { bottom, top } = scroller.getBoundingClientRect()
    current.bar ??= document.querySelector('[data-drop-bar]')
    const bar = current.bar?.getBoundingClientRect()
    const covered = top + Number(scroller.dataset.scrollInsetTop ?? 0)
    // The drop bar may lie over the list's first rows.
    const start = bar && bar.top < covered + bar.height ? Math.max(covered, bar.bottom) : covered
    if (point.y < covered && document.elementFromPoint(point.x, point.y)?.closest('[data-lane-header]')) {
      return hasScrolled
    }
    const speed = edgeSpeed(point.y, Math.max(start, 0), Math.min(bottom, innerHeight))
    return scrollElement(scroller, { top: speed }) || hasScrolled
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
        feed({ kind: 'move', isDown: true, hitKey: look(point).key, ...point })
        if (!gesture) return
        gesture.scroller = scrollerAtPoint()
      }
      if (autoScrollStep(gesture)) scheduleFrame()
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
    clearTimeout(pillTimer)
    clearTimeout(scrollTimer)
    scrollTimer = undefined
    cancelAnimationFrame(frame)
    frame = 0
    if (!current) return
    current.cleanups.abort()
    current.line?.remove()
    markTarget(null)
    for (const card of carried) delete card.dataset.stageCarried
    carried.clear()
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
        holdTimer = setTimeout(() => gesture && feed({ kind: 'timer', hitKey: look(gesture.point).key }), command.ms)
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
        const anchor = dropAnchorAt(key, current.point.y)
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
    if (state.phase !== 'lifted' || !isDown) feed({ kind: 'move', isDown, hitKey: look(point).key, ...point })
    if (!gesture || state.phase !== 'lifted') return
    store.movePointer(point)
    scheduleFrame()
  }
  function release(point: Point): void {
    if (gesture) gesture.point = point
    gesture?.ghost?.moveTo(point)
    const hitKey = state.phase === 'lifted' ? look(point).key : null
    if (state.phase === 'lifted') feed({ kind: 'move', isDown: true, hitKey, ...point })
    feed({ kind: 'release', hitKey, accepts: hitKey !== null && (gesture?.plan?.targets.has(hitKey) ?? false) })
  }

  /** Once a card is lifted, the browser would scroll with the finger if it weren't followed by its own events. */
  function trackTouches(current: DragGesture): void {
    const { signal } = current.cleanups
    const findTouch = ({ changedTouches }: TouchEvent) => {
      const touches = [...changedTouches]
      if (current.touchId === null) {
        const near = ({ clientX, clientY }: Touch) =>
          Math.hypot(clientX - current.point.x, clientY - current.point.y) < 24
        current.touchId = touches.find(near)?.identifier ?? null
      }
      return touches.find(({ identifier }) => identifier === current.touchId)
    }
    const seen = new WeakSet<Event>()
    const on = (
      name: 'touchstart' | 'touchmove' | 'touchend' | 'touchcancel',
      act: (event: TouchEvent, touch: Touch) => void,
    ) => {
      // A row that the list takes away still gets the events of the finger that pressed it, and nobody above it does.
      for (const target of [window, current.pressTarget]) {
        target.addEventListener(
          name,
          (event) => {
            if (seen.has(event)) return
            seen.add(event)
            const touch = findTouch(event as TouchEvent)
            if (touch && gesture === current) act(event as TouchEvent, touch)
          },
          { capture: true, passive: name === 'touchstart' || name === 'touchcancel', signal },
        )
      }
    }
    on('touchstart', () => {})
    on('touchmove', (event, { clientX: x, clientY: y }) => {
      if (state.phase === 'lifted' && event.cancelable) event.preventDefault()
      movePointer({ x, y }, true)
    })
    on('touchend', (event, { clientX: x, clientY: y }) => {
      // There would be a click, and with it the card's page.
      if (state.phase === 'lifted' && event.cancelable) event.preventDefault()
      release({ x, y })
    })
    on('touchcancel', () => feed({ kind: 'cancel', isDown: false }))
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
      touchId: null,
      point: { x, y },
      grab: { x: x - left, y: y - top },
      card,
      pressTarget: target,
      focusedId: null,
      pill: null,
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
      trackTouches(current)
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
