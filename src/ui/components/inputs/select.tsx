/*
 * Puts the application's look on the Radix select and ties its trigger to the form field around
 * it. The trigger takes its size from the context of its place, and its description, validity and
 * status from the field attachment found by `id`. The list is drawn through a portal into the
 * layer container, where the place's context is reset. Which item is chosen and whether the list
 * is open stay with Radix.
 */
import * as Toolkit from '@radix-ui/react-select'
import { Check, ChevronDown, ChevronUp } from 'lucide-react'
import { use, useId, type ComponentProps, type ReactNode } from 'react'
import menuStyles from '../menus/menus.module.css'
import { mergeClassNames } from '../primitives/class-names.ts'
import { iconClass } from '../primitives/icons/icon-class.ts'
import { floatingSurface } from '../primitives/layers/anchored-layer.tsx'
import {
  FieldControlContext,
  layerCollisionPadding,
  useLayerContainer,
  type ControlPlace,
} from '../primitives/layers/layer-contexts.ts'
import { joinIds, useFieldAttachment } from './field-context.ts'
import fieldStyles from './field.module.css'
import styles from './select.module.css'
import { fieldToneIcons } from './text-inputs.tsx'

/**
 * <Select value={…} onValueChange={…}>
 *   <SelectTrigger id={…}><SelectValue placeholder="…" /></SelectTrigger>
 *   <SelectContent><SelectItem value="a">A</SelectItem></SelectContent>
 * </Select>
 *
 * Typing goes to the item that begins so, and one letter again and again goes round those that begin with it.
 */
export const Select = Toolkit.Root
export const SelectValue = Toolkit.Value

export interface SelectTriggerProps extends ComponentProps<typeof Toolkit.Trigger> {
  /** Without one, that of the place around it. `field` takes the whole width; `xs` and `sm` are those of buttons. */
  size?: ControlPlace | 'xs' | 'sm'
  variant?: 'default' | 'ghost'
}

/**
 * What stands before the spread of `props`, such as `data-slot`, can be replaced by the caller.
 * What stands after it is merged: the caller's description is joined with the field's, and the
 * caller's `aria-invalid` wins over the field's.
 */
export function SelectTrigger({ size, variant = 'default', className, children, ...props }: SelectTriggerProps) {
  const place = use(FieldControlContext)
  const field = useFieldAttachment(props.id)
  // Outside of any place and without a `size` this is `sm`; inside a `row` it is `row`, unless the
  // caller names another.
  const shownSize = size ?? place ?? 'sm'
  // Only the default variant gets the frame, and only as `field` or `row`. A `ghost` stays `ghost`
  // there, and a default one of size `xs` stays `default`.
  const look = variant === 'default' && (shownSize === 'field' || shownSize === 'row') ? 'framed' : variant
  // Without a status this is undefined and the chevron is drawn; with one, the icon takes the
  // chevron's place.
  const StatusIcon = field.status && fieldToneIcons[field.status]
  return (
    <Toolkit.Trigger
      data-slot="select-trigger"
      data-hit-area=""
      {...props}
      aria-describedby={joinIds(props['aria-describedby'], field.describedBy)}
      aria-invalid={props['aria-invalid'] ?? field.invalid}
      className={mergeClassNames(styles.trigger, styles[shownSize], styles[look], className)}
    >
      {children}
      {StatusIcon ? (
        <StatusIcon aria-hidden data-tone={field.status} className={iconClass('md', fieldStyles.toned)} />
      ) : (
        <ChevronDown aria-hidden className={iconClass(undefined, styles.chevron)} />
      )}
    </Toolkit.Trigger>
  )
}

export function SelectContent({ className, children, ...props }: ComponentProps<typeof Toolkit.Content>) {
  // React context passes through portals, so without the null a control inside the list would take
  // the size of the trigger's place.
  return (
    <FieldControlContext value={null}>
      <Toolkit.Portal container={useLayerContainer()}>
        <Toolkit.Content
          data-slot="select-content"
          position="popper"
          sideOffset={4}
          collisionPadding={layerCollisionPadding}
          {...props}
          className={mergeClassNames(floatingSurface, menuStyles.menu, styles.content, className)}
        >
          <Toolkit.ScrollUpButton className={styles.scroll}>
            <ChevronUp className={iconClass()} />
          </Toolkit.ScrollUpButton>
          <Toolkit.Viewport>{children}</Toolkit.Viewport>
          <Toolkit.ScrollDownButton className={styles.scroll}>
            <ChevronDown className={iconClass()} />
          </Toolkit.ScrollDownButton>
        </Toolkit.Content>
      </Toolkit.Portal>
    </FieldControlContext>
  )
}

export interface SelectItemProps extends ComponentProps<typeof Toolkit.Item> {
  /** At the end of the row. It describes the item, and the trigger doesn't repeat it. */
  trailing?: ReactNode
}

/**
 * Radix shows the content of `ItemText` in the trigger for the chosen item. `trailing` therefore
 * stands outside of it, and is tied to the item by its id.
 */
export function SelectItem({ trailing, className, children, ...props }: SelectItemProps) {
  const trailingId = useId()
  // Leaves out what `condition && …` gives when it fails, so that no empty span is drawn and no
  // description points to a missing id. The number 0 still counts as content.
  const hasTrailing = trailing !== undefined && trailing !== null && trailing !== false
  return (
    <Toolkit.Item
      data-slot="select-item"
      {...props}
      aria-describedby={joinIds(props['aria-describedby'], hasTrailing ? trailingId : undefined)}
      className={mergeClassNames(menuStyles.item, menuStyles['gutter-right'], className)}
    >
      <Toolkit.ItemText>{children}</Toolkit.ItemText>
      {hasTrailing && (
        <span id={trailingId} className={styles.trailing}>
          {trailing}
        </span>
      )}
      <Toolkit.ItemIndicator className={mergeClassNames(menuStyles.indicator, menuStyles.right)}>
        <Check aria-hidden />
      </Toolkit.ItemIndicator>
    </Toolkit.Item>
  )
}
