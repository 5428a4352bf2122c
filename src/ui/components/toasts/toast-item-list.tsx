/*
 * Draws the rows of a toast, each with a name, an optional second name and an optional detail, and
 * ends with a count of those it left out.
 */
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ToastItem } from './toast-options.ts'
import styles from './toasts.module.css'

export interface ToastItemListProps {
  items: readonly ToastItem[]
  maxItems?: number
}

export function ToastItemList({ items, maxItems = items.length }: ToastItemListProps) {
  const t = useTranslation()
  // With 7 items and a `maxItems` of 5 this is 2, and the last row tells so. A limit above the
  // length makes it negative, and that row is left out.
  const left = items.length - maxItems
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it is scrolled with the keys
    <ul className={styles.items} tabIndex={0}>
      {items.slice(0, maxItems).map(({ primary, secondary, detail, icon, tone }, index) => (
        <li key={`${index} ${primary} ${secondary}`}>
          <span className={styles.itemName}>
            <span>{primary}</span>
            {secondary && <span>{secondary}</span>}
          </span>
          {detail && (
            <span className={styles.itemDetail} data-tone={tone}>
              {icon}
              <span>{detail}</span>
            </span>
          )}
        </li>
      ))}
      {left > 0 && <li className={styles.more}>{t('toast.moreItems', { count: left })}</li>}
    </ul>
  )
}
