/*
 * Renders a hover card whose state lives outside React, in a controller created once per
 * component. Pointer, focus, click and owner all become events for that controller; each new state
 * comes back through an external store subscription and reaches the anchor and the panel by
 * context. Props are copied into the card's settings after each render, because the controller's
 * callbacks read them later. Each card registers with the page's coordinator while it is mounted,
 * so that cards can close one another.
 */
import { useComposedRefs } from '@radix-ui/react-compose-refs'
import * as Toolkit from '@radix-ui/react-popover'
import { Slot } from '@radix-ui/react-slot'
import {
  createContext,
  use,
  useEffect,
  useLayoutEffect,
  useMemo,
  useState,
  useSyncExternalStore,
  type ComponentProps,
  type MouseEvent,
  type PointerEvent,
  type ReactElement,
  type ReactNode,
  type Ref,
} from 'react'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { useFocusReturn } from '../layers/focus-return.tsx'
import { isFocusMovedByKey } from '../layers/key-focus.ts'
import { layerCollisionPadding, useLayerContainer } from '../layers/layer-contexts.ts'
import { LayerSurroundings } from '../layers/layer-surroundings.tsx'
import { TooltipProviderContext } from '../tooltip/tooltip-provider.tsx'
import { HoverCardContext } from './hover-card-context.ts'
import type { HoverCardDelays } from './hover-card-controller.ts'
import { pageHoverCards } from './hover-card-coordinator.ts'
import { createHoverCardParticipant } from './hover-card-participant.ts'
import type { HoverCardEvent, HoverCardState } from './hover-card-state.ts'

export interface HoverCardProps {
  /**
   * Left out, the card runs by itself. Given, each change of it is sent to the card, which still
   * reacts to pointer and keys in between.
   */
  open?: boolean
  /**
   * Called when the card goes from closed to open or back, except where `open` asked for it. A
   * peek that becomes pinned isn't reported.
   */
  onOpenChange?: (open: boolean) => void
  /** In milliseconds. */
  openDelay?: number
  /**
   * In milliseconds too. It gives the pointer time to cross from the trigger to the panel, where
   * entering cancels the close.
   */
  closeDelay?: number
  /** Cards of one group close each other, pinned ones too. */
  group?: unknown
  /** A press on the trigger keeps the card open, and the next one closes it. */
  pinOnClick?: boolean
  disabled?: boolean
  children: ReactNode
}

interface HoverCardParts {
  state: HoverCardState
  /** The element that the card belongs to. */
  trigger: { current: HTMLElement | null }
  panel: { current: HTMLElement | null }
  pinOnClick: boolean
  disabled: boolean
  dispatch: (event: HoverCardEvent) => void
}

const HoverCardPartsContext = createContext<HoverCardParts | null>(null)

export function useHoverCard(): HoverCardParts {
  const parts = use(HoverCardPartsContext)
  if (!parts) throw new Error('The parts of a hover card stand in a HoverCard')
  return parts
}

/**
 * A card that peeks out while the pointer rests on its trigger, and stays when somebody presses the trigger or does
 * something in the card. Its parts are `HoverCardAnchor` around the trigger, and `HoverCardPanel`.
 */
export function HoverCard({
  open,
  onOpenChange,
  openDelay = 300,
  closeDelay = 150,
  group,
  pinOnClick = false,
  disabled = false,
  children,
}: HoverCardProps) {
  const { group: surroundingGroup } = use(TooltipProviderContext)
  // The initializer runs for the first render, so the card and its element refs stay the same for
  // the component's life.
  const [card] = useState(createCard)
  const { controller, participant, trigger, panel } = card
  // The snapshot must be the same object as long as nothing changed, and the reducer sees to that.
  const state = useSyncExternalStore(card.subscribe, () => controller.state)
  const isOpen = state.phase !== 'closed'

  // Without dependencies, so it runs after each render and the callbacks find the latest props. As
  // a layout effect it comes before the effects below, whose first `host` event already needs
  // these settings.
  useLayoutEffect(() =>
    card.configure({
      delays: { open: openDelay, close: closeDelay },
      group: group ?? surroundingGroup,
      opened: () => surroundingGroup?.cardOpened(trigger.current),
      changed: onOpenChange,
    }),
  )
  useEffect(() => {
    const unregister = pageHoverCards.register(participant)
    return () => {
      // Takes the card out of the coordinator's sight and stops its timeout, which could otherwise
      // still open it after the unmount.
      unregister()
      controller.dispose()
    }
  }, [participant, controller])
  useEffect(() => {
    // Being disabled wins over `open`. Once it ends, the effect runs again and an `open` that is
    // still true opens the card.
    if (disabled) controller.dispatch({ type: 'close' })
    else if (open !== undefined) controller.dispatch({ type: 'host', open })
  }, [open, disabled, controller])

  // `state` is replaced on each change, also when only a wait begins or ends, so the parts render
  // again then.
  const parts = useMemo<HoverCardParts>(
    () => ({ state, trigger, panel, pinOnClick, disabled, dispatch: (event) => controller.dispatch(event) }),
    [state, trigger, panel, pinOnClick, disabled, controller],
  )
  return (
    <HoverCardContext value={participant}>
      <HoverCardPartsContext value={parts}>
        {/* The toolkit only ever asks to close: on Escape, or after a press elsewhere. */}
        <Toolkit.Root open={isOpen} onOpenChange={(next) => !next && controller.dispatch({ type: 'close' })}>
          {children}
        </Toolkit.Root>
      </HoverCardPartsContext>
    </HoverCardContext>
  )
}

interface CardSettings {
  delays: HoverCardDelays
  group: unknown
  opened: () => void
  changed: ((open: boolean) => void) | undefined
}

/**
 * Builds what outlives single renders: the refs, the listeners and the coordinated card. Its
 * callbacks read `settings` when they are called, so changed props need no new card.
 */
function createCard() {
  const trigger: { current: HTMLElement | null } = { current: null }
  const panel: { current: HTMLElement | null } = { current: null }
  const listeners = new ListenerSet<void>()
  // Undefined until the first layout effect has run; until then the delays count as 0 and there is
  // no group.
  let settings: CardSettings | undefined

  const card = createHoverCardParticipant({
    coordinator: pageHoverCards,
    group: () => settings?.group,
    delays: () => settings?.delays ?? { open: 0, close: 0 },
    onChange({ phase }, previous, event) {
      // React hears of each new state, while the owner hears just of opening and closing. A step
      // from `transient` to `pinned` therefore ends at the comparison below.
      listeners.call()
      const isOpen = phase !== 'closed'
      if (isOpen === (previous.phase !== 'closed')) return
      if (isOpen) settings?.opened()
      // The owner knows already what it asked for itself.
      if (event.type !== 'host') settings?.changed?.(isOpen)
    },
  })
  // The ref objects are handed over, not their elements, which aren't there yet. The participant
  // looks into them whenever it is asked.
  card.bindElements(trigger, panel)

  return {
    ...card,
    trigger,
    panel,
    configure(next: CardSettings) {
      settings = next
    },
    subscribe: listeners.add,
  }
}

/** Makes one element the trigger. */
export function HoverCardAnchor({ children, ref }: { children: ReactElement; ref?: Ref<HTMLElement> }) {
  // `Slot` puts the handlers on the child itself, so there is no wrapper element, and the child
  // must accept a ref and these props.
  const { state, trigger, pinOnClick, disabled, dispatch } = useHoverCard()
  const isOpen = state.phase !== 'closed'
  const refs = useComposedRefs(ref, trigger)
  const hover = (type: 'hover-enter' | 'hover-leave') => (event: PointerEvent) => {
    // A finger can't rest on the trigger without touching it, so touch doesn't count as a hover.
    // Mouse and pen do.
    if (event.pointerType !== 'touch' && !disabled) dispatch({ type })
  }
  const press = ({ detail }: MouseEvent) => {
    // A click without a press comes from a key.
    const isByKey = detail === 0 && state.phase !== 'pinned'
    // A key on a pinned card is sent as `press`, because `keyboard-open` would leave it open. On a
    // closed card `keyboard-open` also records how it was opened, which later lets the panel take
    // the focus.
    dispatch({ type: isByKey ? 'keyboard-open' : 'press' })
  }
  return (
    <Toolkit.Anchor asChild>
      <Slot
        ref={refs}
        data-state={isOpen ? 'open' : 'closed'}
        onPointerEnter={hover('hover-enter')}
        onPointerLeave={hover('hover-leave')}
        onFocus={() => isFocusMovedByKey() && !disabled && !pinOnClick && dispatch({ type: 'hover-enter' })}
        onBlur={() => !pinOnClick && dispatch({ type: 'hover-leave' })}
        {...(pinOnClick && !disabled && { onClick: press, 'aria-expanded': isOpen, 'data-tooltip-pin-trigger': '' })}
      >
        {children}
      </Slot>
    </Toolkit.Anchor>
  )
}

/** The card itself, without a look of its own. */
export function HoverCardPanel({
  collisionPadding = layerCollisionPadding,
  ref,
  children,
  ...props
}: ComponentProps<typeof Toolkit.Content>) {
  // Entering the panel cancels a pending close, and a press or focus inside it pins a peeking
  // card. These handlers stand after the caller's props and so replace any of the same name.
  const { state, trigger, panel, dispatch } = useHoverCard()
  const focusReturn = useFocusReturn()
  const refs = useComposedRefs(ref, panel, focusReturn.attach)
  return (
    <LayerSurroundings>
      <Toolkit.Portal container={useLayerContainer()}>
        <Toolkit.Content
          collisionPadding={collisionPadding}
          {...props}
          ref={refs}
          onPointerEnter={() => dispatch({ type: 'panel-enter' })}
          onPointerLeave={() => dispatch({ type: 'hover-leave' })}
          onPointerDown={() => dispatch({ type: 'interact' })}
          onFocus={() => dispatch({ type: 'interact' })}
          onOpenAutoFocus={(event) => {
            // Only a key asks for the focus. A card that peeks out must not take it from who is typing.
            if (state.openedBy !== 'keyboard') event.preventDefault()
          }}
          onCloseAutoFocus={focusReturn.restore}
          onInteractOutside={(event) => {
            // To the toolkit the trigger lies outside the panel. Without this, a press on it would
            // close a pinned card first, and the click that follows would find it closed and pin
            // it open again.
            if (event.target instanceof Node && trigger.current?.contains(event.target)) event.preventDefault()
          }}
        >
          {focusReturn.memory}
          {children}
        </Toolkit.Content>
      </Toolkit.Portal>
    </LayerSurroundings>
  )
}
