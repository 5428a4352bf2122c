/*
 * Shows tooltips whose toolkit root is mounted only when the trigger is first used or the tooltip
 * is open. The first hover or key focus arms the tooltip, a root appears beside the children, and
 * its contexts are captured and handed to trigger and content through a bridge. The event that
 * armed it waits in the trigger's record and is repeated once the relay is connected. Opening and
 * closing come back through one request function, which asks the page's hover cards first when the
 * provider has an exclusive group.
 */
import { useComposedRefs } from '@radix-ui/react-compose-refs'
import { Slot } from '@radix-ui/react-slot'
import * as Toolkit from '@radix-ui/react-tooltip'
import {
  createContext,
  use,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
  type ComponentProps,
  type FocusEvent,
  type MouseEvent,
  type PointerEvent,
  type ReactNode,
  type RefObject,
  type SyntheticEvent,
} from 'react'
import { flushSync } from 'react-dom'
import { mergeClassNames } from '../class-names.ts'
import { pageHoverCards } from '../hover-cards/hover-card-coordinator.ts'
import { BridgedRoot, ContextCapture, isSameBridge, type ContextBridge } from '../layers/context-bridge.tsx'
import { isFocusMovedByKey } from '../layers/key-focus.ts'
import { layerCollisionPadding, useLayerContainer } from '../layers/layer-contexts.ts'
import { TriggerRelay, useTriggerRecord, type TriggerRecord } from '../layers/trigger-relay.tsx'
import { TooltipProviderContext, useExclusiveTip, useTooltipScope } from './tooltip-provider.tsx'
import styles from './tooltip.module.css'

/** @uncalled */
export { TooltipProvider, useExclusiveTip } from './tooltip-provider.tsx'

/**
 * The two belong together: the toolkit's parts find the bridged contexts only under the scope that
 * the root was drawn with.
 */
interface CapturedRoot {
  bridge: ContextBridge
  scope: ReturnType<typeof useTooltipScope>
}

interface TooltipParts {
  trigger: RefObject<TriggerRecord>
  /** Null until somebody points at the trigger. */
  root: CapturedRoot | null
  /**
   * Mounts the toolkit's root for good; nothing sets it back.
   */
  arm: () => void
  close: () => void
}

/**
 * Null outside a Tooltip, where a trigger throws but a content still draws itself.
 */
const TooltipPartsContext = createContext<TooltipParts | null>(null)

interface RootProps extends Omit<Toolkit.TooltipProps, 'children'> {
  /** The tooltip's own timing. */
  provider?: { delayDuration?: number }
}

export interface TooltipProps extends RootProps {
  children: ReactNode
}

/**
 * <Tooltip>
 *   <TooltipTrigger asChild><Button … /></TooltipTrigger>
 *   <TooltipContent>What it does</TooltipContent>
 * </Tooltip>
 */
export function Tooltip({ open, defaultOpen = false, onOpenChange, children, ...props }: TooltipProps) {
  const [ownOpen, setOwnOpen] = useState(defaultOpen)
  // The caller's `open` wins, even when it is false; `ownOpen` is kept up to date all the same.
  const isOpen = open ?? ownOpen
  const trigger = useTriggerRecord()
  const { group } = use(TooltipProviderContext)

  const request = (next: boolean) => {
    if (next && group) {
      const { node } = trigger.current
      // A refused opening ends here, before any state changes, so `onOpenChange` doesn't hear of
      // it. Closing is not asked about.
      if (!pageHoverCards.mayOpenCard(node, group)) return
      pageHoverCards.cardOpened(node, group)
    }
    setOwnOpen(next)
    onOpenChange?.(next)
  }
  const dismiss = () => {
    // An uncontrolled tooltip that is already closed stays silent. A controlled one always passes
    // the wish on, as only its owner can change `open`.
    if (isOpen || open !== undefined) request(false)
  }

  return (
    <ArmedTooltip {...props} open={isOpen} onOpenChange={request} trigger={trigger}>
      {group && <ExclusiveMember open={isOpen} dismiss={dismiss} />}
      {children}
    </ArmedTooltip>
  )
}

/**
 * A component of its own, because a hook can't be called on a condition: without a group there are
 * no effects to run.
 */
function ExclusiveMember({ open, dismiss }: { open: boolean; dismiss: () => void }) {
  useExclusiveTip(open, dismiss)
  return null
}

/** A page has hundreds of tooltips and shows one: the toolkit's root comes with the first hover or focus. */
function ArmedTooltip({
  trigger,
  children,
  ...rootProps
}: RootProps & { open: boolean; trigger: RefObject<TriggerRecord>; children: ReactNode }) {
  const [isArmed, setArmed] = useState(false)
  const [captured, setCaptured] = useState<CapturedRoot | null>(null)
  // A tooltip that is open from the start, by `defaultOpen` or `open`, gets its root without any
  // hover.
  const hasRoot = isArmed || rootProps.open
  const { onOpenChange } = rootProps
  // `onOpenChange` is a new function with each drawing. Read through this ref, it lets `close`
  // stay the same, so the parts below change only with the trigger or the root.
  const request = useRef(onOpenChange)
  useEffect(() => void (request.current = onOpenChange), [onOpenChange])
  // `captured` outlives an unmounted root, as when a controlled tooltip closes without having been
  // armed. `hasRoot` then hides it, so that nobody draws with the contexts of a root that is gone.
  const parts = useMemo<TooltipParts>(
    () => ({
      trigger,
      root: hasRoot ? captured : null,
      arm: () => setArmed(true),
      close: () => request.current?.(false),
    }),
    [trigger, captured, hasRoot],
  )
  // The root stands beside the children and not around them. Wrapping them later would mount them
  // anew, and the trigger would lose its focus and state.
  return (
    <TooltipPartsContext value={parts}>
      {hasRoot && <LazyTooltipRoot {...rootProps} onRoot={setCaptured} />}
      {children}
    </TooltipPartsContext>
  )
}

function LazyTooltipRoot({
  provider,
  onRoot,
  ...rootProps
}: RootProps & { onRoot: (change: (root: CapturedRoot | null) => CapturedRoot) => void }) {
  const { delayDuration, shownTips } = use(TooltipProviderContext)
  const scope = useTooltipScope(undefined)
  // A capture that equals the last one gives back the same object, so the state doesn't change and
  // the capture sets off no further drawing.
  const root = (
    <Toolkit.Root {...scope} {...rootProps}>
      <ContextCapture
        scope={scope.__scopeTooltip}
        onCapture={(bridge) => onRoot((root) => (root && isSameBridge(root.bridge, bridge) ? root : { bridge, scope }))}
      />
    </Toolkit.Root>
  )
  // Sharing the surrounding provider is what lets the next tooltip skip its delay. One with its
  // own timing, or with no provider around it, gets a provider for itself.
  if (!provider && shownTips) return root
  // The delay is the tooltip's own, else the surrounding one: outside of every provider that is
  // the context's default of 500 ms.
  return (
    <Toolkit.Provider {...scope} delayDuration={provider?.delayDuration ?? delayDuration} skipDelayDuration={0}>
      {root}
    </Toolkit.Provider>
  )
}

export interface TooltipTriggerProps extends ComponentProps<'button'> {
  asChild?: boolean
  /** Asked with each event that would open the tooltip. */
  willOpen?: (event: SyntheticEvent) => boolean
}

export function TooltipTrigger({ asChild = false, willOpen, ref, ...props }: TooltipTriggerProps) {
  const parts = use(TooltipPartsContext)
  if (!parts) throw new Error('A TooltipTrigger stands in a Tooltip')
  const { trigger, root, arm } = parts
  const { shownTips } = use(TooltipProviderContext)
  const [attributes, setAttributes] = useState<{ 'aria-describedby'?: string; 'data-state'?: string }>({})
  const record = trigger.current

  /** Without a root yet, the event calls for it and is repeated there, if that still makes sense by then. */
  const open = (event: SyntheticEvent, name: string, mayRepeat: () => boolean) => {
    // Only a plain false refuses; without `willOpen` the answer is undefined and the event goes
    // on.
    if (willOpen?.(event) === false) return
    if (record.isConnected) return record.send(name, event)
    // `mayRepeat` is asked at the time of the replay, not now, because pointer and focus may have
    // moved on while the root was mounting.
    record.replayLater(() => mayRepeat() && record.send(name, event))
    arm()
  }
  const leave = (event: SyntheticEvent, name: string) => {
    // Drops an event that still waits for the root. Otherwise a pointer that only brushed the
    // trigger would open a tooltip after it had left.
    record.replayLater(null)
    record.send(name, event)
  }

  const Element = asChild ? Slot : 'button'
  // The handlers stand after `props` and so replace the caller's, which is why each calls the
  // caller's first. The toolkit's own trigger wraps a relay beside the element; the attributes it
  // sets come back through `setAttributes`.
  return (
    <>
      <Element
        {...(!asChild && { type: 'button' })}
        data-state={attributes['data-state'] ?? 'closed'}
        aria-describedby={attributes['aria-describedby']}
        {...props}
        ref={useComposedRefs(ref, record.attach)}
        onPointerMove={(event: PointerEvent<HTMLButtonElement>) => {
          props.onPointerMove?.(event)
          // A finger doesn't hover, so touch opens nothing here.
          if (event.pointerType === 'touch') return
          open(event, 'onPointerMove', () => {
            // Otherwise the toolkit could still take the pointer to be on its way to the other
            // tooltip, and would ignore the repeated movement.
            if (record.node && shownTips?.besideShown(record.node)) shownTips.endCrossing()
            return true
          })
        }}
        onFocus={(event: FocusEvent<HTMLButtonElement>) => {
          props.onFocus?.(event)
          // Focus set by code or by a press opens nothing, and doesn't mount a root either.
          if (!isFocusMovedByKey()) return
          open(event, 'onFocus', () => record.node?.contains(document.activeElement) ?? false)
        }}
        onPointerLeave={(event: PointerEvent<HTMLButtonElement>) => {
          props.onPointerLeave?.(event)
          leave(event, 'onPointerLeave')
        }}
        onPointerDown={(event: PointerEvent<HTMLButtonElement>) => {
          props.onPointerDown?.(event)
          // A press also takes back an opening that is still waiting.
          leave(event, 'onPointerDown')
        }}
        onBlur={(event: FocusEvent<HTMLButtonElement>) => {
          props.onBlur?.(event)
          leave(event, 'onBlur')
        }}
        onClick={(event: MouseEvent<HTMLButtonElement>) => {
          props.onClick?.(event)
          leave(event, 'onClick')
        }}
      />
      {root && (
        <BridgedRoot bridge={root.bridge}>
          <Toolkit.Trigger {...root.scope} asChild>
            <TriggerRelay relayRef={trigger} onAttributes={setAttributes} />
          </Toolkit.Trigger>
        </BridgedRoot>
      )}
    </>
  )
}

export interface TooltipContentProps extends ComponentProps<typeof Toolkit.Content> {
  /** Roomier, for whole sentences and small layouts. */
  size?: 'card' | undefined
}

export function TooltipContent(props: TooltipContentProps) {
  const parts = use(TooltipPartsContext)
  // Outside a Tooltip the content relies on a toolkit root that the caller has drawn around it.
  if (!parts) return <ShownTooltip {...props} />
  if (!parts.root) return null
  return (
    <BridgedRoot bridge={parts.root.bridge}>
      <ShownTooltip {...props} scope={parts.root.scope} trigger={parts.trigger} close={parts.close} />
    </BridgedRoot>
  )
}

/**
 * All three come together from a Tooltip. Without them the tip isn't listed among the shown ones,
 * and Escape is left to the toolkit.
 */
interface ShownTooltipProps extends TooltipContentProps {
  scope?: CapturedRoot['scope']
  trigger?: TooltipParts['trigger']
  close?: TooltipParts['close']
}

/** Escape is meant for what lies below a tooltip, which goes along. */
function EscapePassing({ close }: { close: () => void }) {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      // While text is being composed, Escape belongs to the input method.
      if (event.key !== 'Escape' || event.isComposing) return
      // The closing has to be drawn before this listener returns. Left to React's own schedule,
      // the tooltip would still be the top layer when the key travels on.
      flushSync(close)
      // With it, the toolkit's layers find out which of them is on top now, and gets the key.
      flushSync(() => document.dispatchEvent(new CustomEvent('dismissableLayer.update')))
    }
    // Capturing on the window comes before any listener on the document, where the toolkit waits
    // for Escape.
    window.addEventListener('keydown', onKeyDown, { capture: true })
    return () => window.removeEventListener('keydown', onKeyDown, { capture: true })
  }, [close])
  return null
}

function ShownTooltip({
  scope,
  trigger,
  close,
  size,
  sideOffset = 6,
  collisionPadding = layerCollisionPadding,
  className,
  ref,
  children,
  ...props
}: ShownTooltipProps) {
  const { shownTips } = use(TooltipProviderContext)
  // Kept stable because React detaches and attaches a ref callback whenever it changes. The
  // function it returns takes the tip off the list when the content goes.
  const show = useCallback(
    (content: HTMLElement | null) => {
      if (!content || !trigger) return
      return shownTips?.show({ trigger: () => trigger.current.node, content: () => content })
    },
    [shownTips, trigger],
  )
  return (
    <Toolkit.Portal {...scope} container={useLayerContainer()}>
      <Toolkit.Content
        {...scope}
        sideOffset={sideOffset}
        collisionPadding={collisionPadding}
        {...props}
        ref={useComposedRefs(ref, show)}
        // It was asked to close before.
        {...(close && { onEscapeKeyDown: (event) => event.preventDefault() })}
        className={mergeClassNames(styles.tooltip, size && styles[size], className)}
      >
        {close && <EscapePassing close={close} />}
        {children}
      </Toolkit.Content>
    </Toolkit.Portal>
  )
}
