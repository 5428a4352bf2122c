/*
 * Builds the styled parts that dropdown and context menus share. The toolkit is imported as a type
 * only; the real one is passed to `createMenuParts`, whose components close over it and its name.
 * Contexts connect the parts: an item reports through one that the focus goes elsewhere, a
 * sub-menu shares its deferred opening with its trigger and content through another, and a third
 * carries Escape outwards from level to level. Parts that take a caller's props mostly spread them
 * after the slot and the scope, and merge the class names last.
 */
import type * as Toolkit from '@radix-ui/react-dropdown-menu'
import { useComposedRefs } from '@radix-ui/react-compose-refs'
import { Slottable } from '@radix-ui/react-slot'
import { Check, ChevronRight } from 'lucide-react'
import { createContext, use, type ComponentProps, type ReactNode } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import { ariaKeyShortcuts, comboKeycaps } from '../primitives/hotkeys/combo-text.ts'
import { useEffectiveCombo } from '../primitives/hotkeys/hotkeys-context.ts'
import { isMacPlatform } from '../primitives/hotkeys/key-combo.ts'
import { Keycaps } from '../primitives/hotkeys/keycaps.tsx'
import { floatingSurface } from '../primitives/layers/anchored-layer.tsx'
import {
  FieldControlContext,
  FocusHandOffContext,
  layerCollisionPadding,
  MenuEscapeContext,
  useLayerContainer,
} from '../primitives/layers/layer-contexts.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useMenuScope } from './menu-root.tsx'
import styles from './menus.module.css'
import { useDeferredMenuOpen, type DeferredMenuOpen } from './sub-menu.ts'
import { useViewportKeeper } from './viewport.ts'

/** The parts that dropdown and context menus have in common. Both toolkits offer them with the same properties. */
type MenuToolkit = Pick<
  typeof Toolkit,
  | 'CheckboxItem'
  | 'Group'
  | 'Item'
  | 'ItemIndicator'
  | 'Label'
  | 'Portal'
  | 'RadioGroup'
  | 'RadioItem'
  | 'Separator'
  | 'Sub'
  | 'SubContent'
  | 'SubTrigger'
>

interface ItemLook {
  variant?: 'default' | 'destructive'
  /** A command, whose combination stands at the end of the item. */
  shortcut?: string | undefined
}

export interface MenuItemProps extends ComponentProps<typeof Toolkit.Item>, ItemLook {
  /** For an action that moves the focus, such as opening a dialog: the closing menu then doesn't take it back. */
  handsOffFocus?: boolean
}

export interface IndicatorSide {
  /** Where the check mark of a chosen item stands. */
  indicatorSide?: 'left' | 'right'
}

export interface MenuLabelProps extends ComponentProps<typeof Toolkit.Label> {
  variant?: 'heading' | 'caption'
}

export interface SubTriggerProps extends ComponentProps<typeof Toolkit.SubTrigger> {
  shortcut?: string | undefined
}

/** How far a menu's first item stands from its edge, in pixels: a sub-menu begins beside its trigger. */
const firstItemOffset = 5

/**
 * Null outside a sub-menu and in one whose owner controls `open`. Trigger and content then add no
 * behaviour of their own.
 */
const SubMenuContext = createContext<DeferredMenuOpen | null>(null)

/**
 * To be called once for each toolkit, when a module loads. Called during a render, it would give
 * new component types each time, and React would mount the whole menu afresh and lose its focus
 * and state.
 */
export function createMenuParts(toolkit: MenuToolkit, name: 'dropdown-menu' | 'context-menu') {
  const slot = (part: string) => ({ 'data-slot': `${name}-${part}` })

  function Item({
    variant = 'default',
    shortcut,
    handsOffFocus = false,
    onSelect,
    className,
    children,
    ...props
  }: MenuItemProps) {
    // Null where no menu content provides it, hence the optional call below.
    const handOffFocus = use(FocusHandOffContext)
    const hint = useShortcut(shortcut)
    // `Slottable` marks the child that becomes the element when `asChild` is passed. Without it
    // the key caps beside the children would leave the toolkit with two candidates.
    return (
      <toolkit.Item
        {...slot('item')}
        data-variant={variant}
        aria-keyshortcuts={hint?.aria}
        {...useMenuScope()}
        {...props}
        className={mergeClassNames(styles.item, className)}
        onSelect={(event) => {
          onSelect?.(event)
          // A caller that prevents the event keeps the menu open, so nothing may be handed off
          // then: the note would wait and wrongly apply to a later closing.
          if (handsOffFocus && !event.defaultPrevented) handOffFocus?.()
        }}
      >
        <Slottable>{children}</Slottable>
        {hint?.element}
      </toolkit.Item>
    )
  }

  function CheckboxItem({
    indicatorSide = 'left',
    className,
    children,
    ...props
  }: ComponentProps<typeof Toolkit.CheckboxItem> & IndicatorSide) {
    // The side is used twice, for a class such as `gutter-left` and for the place of the mark in
    // `Indicated`. Both have to agree.
    return (
      <toolkit.CheckboxItem
        {...slot('checkbox-item')}
        {...useMenuScope()}
        {...props}
        className={mergeClassNames(styles.item, styles[`gutter-${indicatorSide}`], className)}
      >
        <Indicated side={indicatorSide}>{children}</Indicated>
      </toolkit.CheckboxItem>
    )
  }

  // Needs a `RadioGroup` around it, whose value decides whether this item is the chosen one.
  function RadioItem({
    indicatorSide = 'left',
    className,
    children,
    ...props
  }: ComponentProps<typeof Toolkit.RadioItem> & IndicatorSide) {
    return (
      <toolkit.RadioItem
        {...slot('radio-item')}
        {...useMenuScope()}
        {...props}
        className={mergeClassNames(styles.item, styles[`gutter-${indicatorSide}`], className)}
      >
        <Indicated side={indicatorSide}>{children}</Indicated>
      </toolkit.RadioItem>
    )
  }

  // The mark's place in the markup follows the side, so exactly one of the two is drawn.
  const Indicated = ({ side, children }: { side: 'left' | 'right'; children: ReactNode }) => (
    <>
      {side === 'left' && <ItemIndicator side={side} />}
      {children}
      {side === 'right' && <ItemIndicator side={side} />}
    </>
  )

  /** The check mark of a chosen item. */
  function ItemIndicator({ side = 'left' }: { side?: 'left' | 'right' }) {
    // The toolkit draws this only while the item around it is checked, so no state is asked for
    // here.
    return (
      <toolkit.ItemIndicator {...useMenuScope()} className={mergeClassNames(styles.indicator, styles[side])}>
        <Check aria-hidden />
      </toolkit.ItemIndicator>
    )
  }

  const Group = (props: ComponentProps<typeof Toolkit.Group>) => (
    <toolkit.Group {...slot('group')} {...useMenuScope()} {...props} />
  )

  const RadioGroup = (props: ComponentProps<typeof Toolkit.RadioGroup>) => (
    <toolkit.RadioGroup {...slot('radio-group')} {...useMenuScope()} {...props} />
  )

  const Label = ({ variant = 'heading', className, ...props }: MenuLabelProps) => (
    <toolkit.Label
      {...slot('label')}
      {...useMenuScope()}
      {...props}
      className={mergeClassNames(styles.label, styles[variant], className)}
    />
  )

  const Separator = ({ className, ...props }: ComponentProps<typeof Toolkit.Separator>) => (
    <toolkit.Separator
      {...slot('separator')}
      {...useMenuScope()}
      {...props}
      className={mergeClassNames(styles.separator, className)}
    />
  )

  /**
   * Holds a sub-menu's trigger and content. Without `open` it keeps its own state, and Escape closes it alone; an owner
   * of `open` gives its parts what `useDeferredMenuOpen` answers.
   */
  function Sub({ open, onOpenChange, defaultOpen, children }: Toolkit.DropdownMenuSubProps) {
    // Called for controlled sub-menus too, since a hook can't depend on a condition. Its answer is
    // then left unused.
    const own = useDeferredMenuOpen(onOpenChange, defaultOpen)
    // `open={false}` is controlled as well; only a missing `open` leaves the state to this part.
    const isControlled = open !== undefined
    return (
      <SubMenuContext value={isControlled ? null : own}>
        <toolkit.Sub {...useMenuScope()} {...(isControlled ? { open, onOpenChange } : own.sub)}>
          {children}
        </toolkit.Sub>
      </SubMenuContext>
    )
  }

  function SubTrigger({ shortcut, className, children, ref, ...props }: SubTriggerProps) {
    // Undefined in a controlled sub-menu, where the owner has to pass the ref and the handlers as
    // properties.
    const own = use(SubMenuContext)?.trigger
    const hint = useShortcut(shortcut)
    return (
      <toolkit.SubTrigger
        {...slot('sub-trigger')}
        aria-keyshortcuts={hint?.aria}
        {...useMenuScope()}
        {...props}
        ref={useComposedRefs(ref, own?.ref)}
        className={mergeClassNames(styles.item, className)}
        onPointerMove={(event) => {
          // Told first, whatever the caller does with the event. The toolkit's own handler runs
          // after both and may ask to open the sub-menu, so the deferred opening must know of the
          // event by then. The same goes for keys and clicks below.
          own?.onPointerMove()
          props.onPointerMove?.(event)
        }}
        onKeyDown={(event) => {
          own?.onKeyDown()
          props.onKeyDown?.(event)
        }}
        onClick={(event) => {
          own?.onClick()
          props.onClick?.(event)
        }}
      >
        {children}
        {hint?.element}
        <ChevronRight aria-hidden className={mergeClassNames(styles.chevron, !hint && styles.atEnd)} />
      </toolkit.SubTrigger>
    )
  }

  function SubContent({
    collisionPadding = layerCollisionPadding,
    onEscapeKeyDown,
    className,
    ref,
    children,
    ...props
  }: ComponentProps<typeof Toolkit.SubContent>) {
    const own = use(SubMenuContext)?.content
    const scope = useMenuScope()
    const keeper = useViewportKeeper()
    // Read above the provider that is set below, so this is the Escape handler of the level around
    // this sub-menu.
    const escapeMenu = use(MenuEscapeContext)
    const escape = (event: KeyboardEvent) => {
      onEscapeKeyDown?.(event)
      // A caller that prevents the event keeps the sub-menu's own handling out. In a controlled
      // one there is none, and the caller's handler is all that runs.
      if (!event.defaultPrevented) own?.onEscapeKeyDown(event)
    }
    // A portal moves only the DOM nodes and keeps React's contexts, so the null cuts off a field
    // control set around the menu. The negative `alignOffset` lifts the content by 5 pixels, which
    // brings its first item level with the trigger.
    return (
      <FieldControlContext value={null}>
        <toolkit.Portal {...scope} container={useLayerContainer()}>
          <toolkit.SubContent
            {...slot('sub-content')}
            {...scope}
            collisionPadding={collisionPadding}
            alignOffset={-firstItemOffset}
            {...props}
            ref={useComposedRefs(ref, keeper)}
            className={mergeClassNames(floatingSurface, styles.menu, styles.subMenu, className)}
            onEscapeKeyDown={escape}
          >
            <MenuEscapeContext
              value={(event) => {
                escape(event)
                // Goes outwards only while nobody has prevented the event. From a sub-menu within
                // a sub-menu, the inner level is asked first, then the outer one, and last the
                // handler of the menu itself, which closes it all.
                if (!event.defaultPrevented) escapeMenu?.(event)
              }}
            >
              {children}
            </MenuEscapeContext>
          </toolkit.SubContent>
        </toolkit.Portal>
      </FieldControlContext>
    )
  }

  return {
    Item,
    CheckboxItem,
    RadioItem,
    ItemIndicator,
    Group,
    RadioGroup,
    Label,
    Separator,
    Sub,
    SubTrigger,
    SubContent,
  }
}

/**
 * Gives the two forms of a command's combination: a text for `aria-keyshortcuts` and key caps for
 * the eye. The caps are `aria-hidden`, or the combination would be read out as part of the item's
 * name.
 */
function useShortcut(command: string | undefined) {
  const t = useTranslation()
  const combo = useEffectiveCombo(command)
  // No command, or one without a combination, gives null, and the item then leaves out both the
  // attribute and the caps.
  if (!combo) return null
  // Asked once for both forms, so that what is read out and what is drawn name the same keys.
  const isMac = isMacPlatform()
  return {
    aria: ariaKeyShortcuts(combo, isMac),
    element: (
      <span aria-hidden className={styles.shortcut}>
        <Keycaps parts={comboKeycaps(combo, { isMac, t })} size="xs" />
      </span>
    ),
  }
}
