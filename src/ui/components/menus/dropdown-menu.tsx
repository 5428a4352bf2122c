/*
 * Puts the toolkit's dropdown menu behind a button that decides by itself when to open and asks
 * for it through `requestOpen`. It thus works before the toolkit's trigger exists. Once `useMenu`
 * gives a root, a relay inside that trigger reports the trigger's attributes, and the button takes
 * its `id` and `aria-controls` from them. The content is drawn in a portal under the same root's
 * bridge, where focus, shield and viewport helpers share its element. A segmented radio group adds
 * movement to the left and right.
 */
import { useComposedRefs } from '@radix-ui/react-compose-refs'
import * as Toolkit from '@radix-ui/react-dropdown-menu'
import { Slot } from '@radix-ui/react-slot'
import { useState, type ComponentProps, type KeyboardEvent, type PointerEvent } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import { floatingSurface } from '../primitives/layers/anchored-layer.tsx'
import { BridgedRoot } from '../primitives/layers/context-bridge.tsx'
import { FieldControlContext, layerCollisionPadding, useLayerContainer } from '../primitives/layers/layer-contexts.ts'
import { pointerShieldMarker, usePointerShield } from '../primitives/layers/pointer-shield.ts'
import { TriggerRelay } from '../primitives/layers/trigger-relay.tsx'
import { createMenuParts } from './menu-parts.tsx'
import { DropdownMenuRoot, LazyMenu, useMenu, useMenuScope, type MenuProps } from './menu-root.tsx'
import styles from './menus.module.css'
import { useMenuFocus } from './menu-focus.tsx'
import { useViewportKeeper } from './viewport.ts'

/** @uncalled */
export { DropdownMenuRoot } from './menu-root.tsx'

const parts = createMenuParts(Toolkit, 'dropdown-menu')

export const DropdownMenuItem = parts.Item
export const DropdownMenuCheckboxItem = parts.CheckboxItem
export const DropdownMenuRadioItem = parts.RadioItem
export const DropdownMenuGroup = parts.Group
export const DropdownMenuRadioGroup = parts.RadioGroup
export const DropdownMenuLabel = parts.Label
export const DropdownMenuSeparator = parts.Separator
export const DropdownMenuSub = parts.Sub
export const DropdownMenuSubTrigger = parts.SubTrigger
export const DropdownMenuSubContent = parts.SubContent

/**
 * <DropdownMenu>
 *   <DropdownMenuTrigger asChild><Button … /></DropdownMenuTrigger>
 *   <DropdownMenuContent><DropdownMenuItem onSelect={…}>Rename</DropdownMenuItem></DropdownMenuContent>
 * </DropdownMenu>
 */
export const DropdownMenu = (props: MenuProps) => <LazyMenu {...props} Root={DropdownMenuRoot} />

export interface DropdownMenuTriggerProps extends ComponentProps<'button'> {
  asChild?: boolean
}

/**
 * What stands before `{...props}` can be overridden by the caller. The ref and the handlers come
 * after it and can't, so they take in the caller's own.
 */
export function DropdownMenuTrigger({ asChild = false, ref, ...props }: DropdownMenuTriggerProps) {
  const { isOpen, requestOpen, root, trigger } = useMenu()
  // Empty until the relay reports, so `id` and `aria-controls` are left out until then.
  const [attributes, setAttributes] = useState<Readonly<Record<string, unknown>>>({})
  // With `asChild` the child itself becomes the trigger and may be something other than a button.
  // So `type` is set only on the button made here, which would otherwise submit a form around it.
  const Element = asChild ? Slot : 'button'
  return (
    <>
      <Element
        {...(!asChild && { type: 'button' })}
        data-slot="dropdown-menu-trigger"
        id={attributes.id as string | undefined}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        aria-controls={attributes['aria-controls'] as string | undefined}
        data-state={isOpen ? 'open' : 'closed'}
        {...props}
        ref={useComposedRefs(ref, trigger.current.attach)}
        onPointerDown={(event: PointerEvent<HTMLButtonElement>) => {
          props.onPointerDown?.(event)
          // On a Mac, a click with Control held is a right click and belongs to a context menu.
          if (event.defaultPrevented || isInert(event) || event.button !== 0 || event.ctrlKey) return
          if (!isOpen) {
            // The button would take the focus from the menu. It only gets it where nothing else will have it back.
            event.preventDefault()
            if (document.activeElement === document.body) event.currentTarget.focus({ preventScroll: true })
          }
          requestOpen(!isOpen)
        }}
        onKeyDown={(event: KeyboardEvent<HTMLButtonElement>) => {
          props.onKeyDown?.(event)
          if (event.defaultPrevented || isInert(event) || !openingKeys.has(event.key)) return
          // Otherwise Enter and the space bar would also click the button, and the arrow would
          // scroll the page.
          event.preventDefault()
          // The arrow asks for an open menu in either state, while the other two keys toggle: with
          // the menu open, Enter asks for false and ArrowDown for true.
          requestOpen(event.key === 'ArrowDown' || !isOpen)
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

/**
 * Compared with `event.key`, which is a single blank for the space bar.
 */
const openingKeys = new Set(['Enter', ' ', 'ArrowDown'])

/**
 * The browser still sends presses and keys to a button that is only `aria-disabled`, so both ways
 * of disabling are asked for.
 */
const isInert = ({ currentTarget }: { currentTarget: HTMLButtonElement }) =>
  currentTarget.disabled || currentTarget.ariaDisabled === 'true'

export function DropdownMenuContent({
  align = 'start',
  sideOffset = 4,
  collisionPadding = layerCollisionPadding,
  className,
  ref,
  onCloseAutoFocus,
  onInteractOutside,
  children,
  ...props
}: ComponentProps<typeof Toolkit.Content>) {
  const { root } = useMenu()
  const container = useLayerContainer()
  const focus = useMenuFocus()
  const shield = usePointerShield()
  // The shield is attached whatever input is in use, as `onInteractOutside` below relies on its
  // answer.
  const refs = useComposedRefs(ref, focus.attach, shield.attach, useViewportKeeper())
  // Hooks can't be skipped, so leaving without a root has to wait until they have all run.
  if (!root) return null
  return (
    <BridgedRoot bridge={root.bridge}>
      <FieldControlContext value={null}>
        <Toolkit.Portal {...root.scope} container={container}>
          <Toolkit.Content
            {...pointerShieldMarker}
            {...root.scope}
            data-slot="dropdown-menu-content"
            align={align}
            sideOffset={sideOffset}
            collisionPadding={collisionPadding}
            {...props}
            ref={refs}
            className={mergeClassNames(floatingSurface, styles.menu, className)}
            onCloseAutoFocus={(event) => {
              onCloseAutoFocus?.(event)
              // Called whatever the caller did with the event, so that the hand-off noted by an
              // item is used up by this closing.
              focus.restore(event)
            }}
            onInteractOutside={(event) => {
              onInteractOutside?.(event)
              // Preventing the event keeps the toolkit from closing the menu. That happens for
              // targets that the shield doesn't accept.
              if (!shield.accepts(event.detail.originalEvent.target)) event.preventDefault()
            }}
          >
            {focus.provide(children)}
          </Toolkit.Content>
        </Toolkit.Portal>
      </FieldControlContext>
    </BridgedRoot>
  )
}

/** Few short choices side by side, such as three sizes. Left and right move between them. */
export function DropdownMenuSegmentedRadioGroup({
  className,
  onKeyDown,
  ...props
}: ComponentProps<typeof Toolkit.RadioGroup>) {
  return (
    <Toolkit.RadioGroup
      data-slot="dropdown-menu-segmented-radio-group"
      {...useMenuScope()}
      {...props}
      className={mergeClassNames(styles.segments, className)}
      onKeyDown={(event) => {
        onKeyDown?.(event)
        const next = { ArrowLeft: 'previousElementSibling', ArrowRight: 'nextElementSibling' } as const
        // Other keys, such as up and down, go on to the toolkit untouched.
        if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return
        const sibling = document.activeElement?.[next[event.key]]
        // There is no sibling at either end, and the event then goes on. Of three sizes in a
        // sub-menu, the left arrow moves from the second to the first, and pressed again it
        // reaches the sub-menu and closes it.
        if (!(sibling instanceof HTMLElement)) return
        // Only the focus moves. The value changes when the item is chosen.
        sibling.focus()
        // In a sub-menu, the left arrow would also close it.
        event.stopPropagation()
        event.preventDefault()
      }}
    />
  )
}

/**
 * Goes straight to the toolkit's radio item, so it has no check mark, unlike
 * `DropdownMenuRadioItem`. It needs a radio group around it, which holds the value.
 */
export const DropdownMenuSegmentedRadioItem = ({ className, ...props }: ComponentProps<typeof Toolkit.RadioItem>) => (
  <Toolkit.RadioItem
    data-slot="dropdown-menu-segmented-radio-item"
    {...useMenuScope()}
    {...props}
    className={mergeClassNames(styles.segment, className)}
  />
)
