import { ArrowDown, ArrowUp, ArrowUpToLine } from 'lucide-react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { MenuParts } from '#ui/components/menus/menu-kinds.ts'

export type OrderStep = 'up' | 'down' | 'top'

interface OrderItemsProps {
  parts: Pick<MenuParts, 'Item' | 'Separator'>
  /** The card is the first of its section. */
  isFirst: boolean
  isLast: boolean
  /** What the section is called; none where one is all there is. */
  sectionLabel: string | null
  onMove: (step: OrderStep) => void
}

/** The menu's entries that move a card among the others, as dragging does. */
export function OrderItems({ parts: { Item, Separator }, isFirst, isLast, sectionLabel, onMove }: OrderItemsProps) {
  const t = useTranslation()
  if (isFirst && isLast) return null
  return (
    <>
      <Separator />
      {!isFirst && (
        <Item onSelect={() => onMove('up')}>
          <ArrowUp aria-hidden />
          {t('dashboard.order.moveUp')}
        </Item>
      )}
      {!isLast && (
        <Item onSelect={() => onMove('down')}>
          <ArrowDown aria-hidden />
          {t('dashboard.order.moveDown')}
        </Item>
      )}
      {!isFirst && (
        <Item onSelect={() => onMove('top')}>
          <ArrowUpToLine aria-hidden />
          {sectionLabel === null
            ? t('dashboard.order.moveToTopNoSection')
            : t('dashboard.order.moveToTop', { section: sectionLabel })}
        </Item>
      )}
    </>
  )
}
