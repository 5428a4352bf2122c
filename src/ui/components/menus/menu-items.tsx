import { Fragment, type ComponentType, type ReactElement, type ReactNode } from 'react'
import type { MenuItemProps } from './menu-parts.tsx'
import { iconClass, type IconComponent } from '../primitives/icons/icon-class.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../primitives/tooltip/tooltip.tsx'

interface TextWithSlotsProps {
  /** Gets `{name}` for each name, which stays in the text: `(values) => t('some.key', values)`. */
  text: (values: Record<string, string>) => string
  /** What stands in the place of each name. */
  names: Readonly<Record<string, ReactNode>>
}

/** A translated sentence with elements in it. */
export function TextWithSlots({ text, names }: TextWithSlotsProps) {
  const placeholders = new Map(Object.keys(names).map((name) => [`{${name}}`, name]))
  const values = Object.fromEntries([...placeholders].map(([placeholder, name]) => [name, placeholder]))
  const pieces = text(values).split(/(\{\w+\})/)
  return (
    <span>
      {pieces.map((piece, index) => {
        const name = placeholders.get(piece)
        return <Fragment key={index}>{name === undefined ? piece : names[name]}</Fragment>
      })}
    </span>
  )
}

export function MenuItemTip({ tip, children }: { tip: string | null; children: ReactElement }) {
  if (tip === null) return children
  return (
    <Tooltip>
      <TooltipTrigger asChild>{children}</TooltipTrigger>
      <TooltipContent side="right">{tip}</TooltipContent>
    </Tooltip>
  )
}

interface DisabledMenuItemProps {
  Item: ComponentType<MenuItemProps>
  icon?: IconComponent | undefined
  label: string
  reason: string
  variant?: MenuItemProps['variant']
}

/** Can't be used now, and says why. The keys still reach it. */
export const DisabledMenuItem = ({ Item, icon: Icon, label, reason, variant = 'default' }: DisabledMenuItemProps) => (
  <MenuItemTip tip={reason}>
    <Item
      variant={variant}
      aria-disabled
      aria-description={reason}
      style={{ cursor: 'default', opacity: 0.5 }}
      onSelect={(event) => event.preventDefault()}
    >
      {Icon && <Icon aria-hidden className={iconClass()} />}
      {label}
    </Item>
  </MenuItemTip>
)
