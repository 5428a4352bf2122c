/*
 * Puts the toolkit's context menu behind a trigger that works before the menu is mounted. The
 * element on the page takes the pointer events itself and passes them to a relay inside the
 * toolkit's trigger. If that relay isn't connected yet, the event is kept for a replay and the
 * menu gets mounted. Trigger and content draw their toolkit parts only once `useMenu` gives a
 * root, and do so within that root's bridge. The items come from the factory that dropdown menus
 * use too.
 */
import { useComposedRefs } from '@radix-ui/react-compose-refs'
import * as Toolkit from '@radix-ui/react-context-menu'
import { Slot } from '@radix-ui/react-slot'
import { useCallback, type ComponentProps, type MouseEvent, type PointerEvent } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import { floatingSurface } from '../primitives/layers/anchored-layer.tsx'
import { BridgedRoot } from '../primitives/layers/context-bridge.tsx'
import { FieldControlContext, layerCollisionPadding, useLayerContainer } from '../primitives/layers/layer-contexts.ts'
import { pointerShieldMarker, usePointerShield } from '../primitives/layers/pointer-shield.ts'
import { TriggerRelay } from '../primitives/layers/trigger-relay.tsx'
import { isUsingTouch } from './keyboard-mode.ts'
import { useMenuFocus } from './menu-focus.tsx'
import { createMenuParts } from './menu-parts.tsx'
import { ContextMenuRoot, LazyMenu, useMenu, type MenuProps } from './menu-root.tsx'
import styles from './menus.module.css'
import { swallowNextClick } from './next-click.ts'
import { useViewportKeeper } from './viewport.ts'

/** @uncalled */
export { ContextMenuRoot } from './menu-root.tsx'

/**
 * The name goes into each `data-slot`: an item here gets `context-menu-item`.
 */
const parts = createMenuParts(Toolkit, 'context-menu')

export const ContextMenuItem = parts.Item
export const ContextMenuCheckboxItem = parts.CheckboxItem
export const ContextMenuRadioItem = parts.RadioItem
/** @uncalled */
export const ContextMenuItemIndicator = parts.ItemIndicator
export const ContextMenuRadioGroup = parts.RadioGroup
export const ContextMenuLabel = parts.Label
export const ContextMenuSeparator = parts.Separator
export const ContextMenuSub = parts.Sub
export const ContextMenuSubTrigger = parts.SubTrigger
export const ContextMenuSubContent = parts.SubContent

/**
 * <ContextMenu>
 *   <ContextMenuTrigger asChild><li>…</li></ContextMenuTrigger>
 *   <ContextMenuContent><ContextMenuItem onSelect={…}>Rename</ContextMenuItem></ContextMenuContent>
 * </ContextMenu>
 */
export const ContextMenu = (props: MenuProps) => <LazyMenu {...props} Root={ContextMenuRoot} />

export interface ContextMenuTriggerProps extends ComponentProps<'span'> {
  asChild?: boolean
  /** Leaves the place to the menu of what is around it, or of the window. */
  disabled?: boolean | ((event: MouseEvent | PointerEvent) => boolean)
}

/**
 * The handlers set below replace those in `props`, so each calls the caller's own first and passes
 * the event on afterwards.
 */
export function ContextMenuTrigger({ asChild = false, disabled = false, ref, ...props }: ContextMenuTriggerProps) {
  const { isOpen, mount, root, trigger } = useMenu()
  const record = trigger.current

  // Asked anew for each event, so a function can decide by where the press fell.
  const isDisabled = (event: MouseEvent | PointerEvent) => (typeof disabled === 'function' ? disabled(event) : disabled)

  /** The toolkit's trigger remembers where the press was. Before it is there, the event calls for it. */
  const open = (name: string, event: MouseEvent | PointerEvent) => {
    if (record.isConnected) return record.send(name, event)
    const { clientX, clientY, nativeEvent } = event
    // React's mouse events have no `pointerType`: one that comes from a right click is replayed as
    // 'mouse'.
    const pointerType = 'pointerType' in event ? event.pointerType : 'mouse'
    // Not the event itself: it counts as handled by then.
    const repeated = { clientX, clientY, nativeEvent, pointerType, preventDefault() {} }
    // Stored before the mounting starts, so that the event is already waiting when the relay turns
    // up.
    record.replayLater(() => record.send(name, repeated))
    mount()
  }
  const Element = asChild ? Slot : 'span'
  return (
    <>
      <Element
        data-slot="context-menu-trigger"
        data-state={isOpen ? 'open' : 'closed'}
        {...props}
        ref={useComposedRefs(ref, record.attach)}
        onContextMenu={(event: MouseEvent<HTMLSpanElement>) => {
          props.onContextMenu?.(event)
          // Of two nested triggers the inner one gets the event first and prevents its default, so
          // the outer one stops here. A disabled inner one returns without doing so, and the event
          // stays free for the outer one.
          if (event.defaultPrevented || isDisabled(event)) return
          open('onContextMenu', event)
          // Has to come after `open`: the toolkit's handlers pass over an event whose default is
          // already prevented. It also keeps the browser's own menu away while the toolkit's is
          // still being mounted.
          event.preventDefault()
        }}
        onPointerDown={(event: PointerEvent<HTMLSpanElement>) => {
          props.onPointerDown?.(event)
          // A long press opens the menu on touch screens.
          if (event.pointerType !== 'mouse' && !isDisabled(event)) open('onPointerDown', event)
        }}
        onPointerMove={(event: PointerEvent<HTMLSpanElement>) => {
          props.onPointerMove?.(event)
          // The toolkit gives up a long press when the finger moves, lifts or is cancelled. These
          // three events therefore go on even where the trigger is disabled.
          record.send('onPointerMove', event)
        }}
        onPointerUp={(event: PointerEvent<HTMLSpanElement>) => {
          props.onPointerUp?.(event)
          record.send('onPointerUp', event)
        }}
        onPointerCancel={(event: PointerEvent<HTMLSpanElement>) => {
          props.onPointerCancel?.(event)
          record.send('onPointerCancel', event)
        }}
      />
      {root && (
        <BridgedRoot bridge={root.bridge}>
          <Toolkit.Trigger {...root.scope} asChild>
            <TriggerRelay relayRef={trigger} onAttributes={ignoreAttributes} />
          </Toolkit.Trigger>
        </BridgedRoot>
      )}
    </>
  )
}

/**
 * Nothing of the toolkit's trigger is needed on the element here. Being outside the component, it
 * stays the same function at each render.
 */
const ignoreAttributes = () => {}

export function ContextMenuContent({
  collisionPadding = layerCollisionPadding,
  className,
  ref,
  onCloseAutoFocus,
  onPointerDownOutside,
  children,
  ...props
}: ComponentProps<typeof Toolkit.Content>) {
  const { root } = useMenu()
  const container = useLayerContainer()
  const focus = useMenuFocus()
  const shield = usePointerShield()
  // A mouse may open the next menu at once. A tap closes the menu only after it has pressed what it fell on.
  const attachShield = useCallback(
    (content: HTMLElement | null) => shield.attach(isUsingTouch() ? content : null),
    [shield],
  )
  const refs = useComposedRefs(ref, focus.attach, attachShield, useViewportKeeper())
  // Stands after all hooks, since React needs the same ones in each render, with a root or
  // without.
  if (!root) return null
  return (
    <BridgedRoot bridge={root.bridge}>
      <FieldControlContext value={null}>
        <Toolkit.Portal {...root.scope} container={container}>
          <Toolkit.Content
            {...pointerShieldMarker}
            {...root.scope}
            data-slot="context-menu-content"
            collisionPadding={collisionPadding}
            {...props}
            ref={refs}
            className={mergeClassNames(floatingSurface, styles.menu, className)}
            onCloseAutoFocus={(event) => {
              onCloseAutoFocus?.(event)
              // Runs even if the caller has prevented the event, because `restore` also resets the
              // note that an item handed the focus on. Left standing, that note would apply to the
              // next closing.
              focus.restore(event)
            }}
            onPointerDownOutside={(event) => {
              onPointerDownOutside?.(event)
              // The press closes the menu, and must not also press what lies beneath.
              const { button, pointerType } = event.detail.originalEvent
              // Only the main button is followed by a click; a right press isn't and may open the
              // next menu. Where the caller prevents the event, the menu stays open and the click
              // goes through.
              if (!event.defaultPrevented && button === 0 && pointerType !== 'touch') swallowNextClick()
            }}
          >
            {focus.provide(children)}
          </Toolkit.Content>
        </Toolkit.Portal>
      </FieldControlContext>
    </BridgedRoot>
  )
}
