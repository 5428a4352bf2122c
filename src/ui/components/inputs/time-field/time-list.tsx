import * as Toolkit from '@radix-ui/react-popover'
import { Check } from 'lucide-react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import menuStyles from '#ui/components/menus/menus.module.css'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { floatingSurface } from '#ui/components/primitives/layers/anchored-layer.tsx'
import { layerCollisionPadding, useLayerContainer } from '#ui/components/primitives/layers/layer-contexts.ts'
import styles from './time-field.module.css'

export interface TimeListProps {
  id: string
  entries: readonly string[]
  label: (time: string) => string
  chosen: string
  highlighted: string | null
  inView: string
  onChoose: (time: string) => void
}

const preventDefault = (event: Pick<Event, 'preventDefault'>) => event.preventDefault()
/** The dialog around the field lets nothing outside of itself scroll. */
const keepFromDialog = (event: Pick<Event, 'stopPropagation'>) => event.stopPropagation()

/** The list under a `TimeField`. The focus stays in the field, and leaving the field is what closes the list. */
export function TimeList({ id, entries, label, chosen, highlighted, inView, onChoose }: TimeListProps) {
  const t = useTranslation()
  return (
    <Toolkit.Portal container={useLayerContainer()}>
      <Toolkit.Content
        id={id}
        role="listbox"
        aria-label={t('primitives.timeField.options')}
        align="start"
        sideOffset={4}
        collisionPadding={layerCollisionPadding}
        className={mergeClassNames(floatingSurface, menuStyles.menu, styles.list)}
        onOpenAutoFocus={preventDefault}
        onCloseAutoFocus={preventDefault}
        onInteractOutside={preventDefault}
        onMouseDown={preventDefault}
        onWheel={keepFromDialog}
        onTouchMove={keepFromDialog}
      >
        {entries.map((time) => (
          // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/interactive-supports-focus -- the field has the keys
          <div
            key={time}
            id={`${id}-${time}`}
            ref={time === inView ? reveal : undefined}
            role="option"
            aria-selected={time === chosen}
            data-highlighted={time === highlighted ? '' : undefined}
            className={mergeClassNames(menuStyles.item, menuStyles['gutter-right'], styles.time)}
            onClick={() => onChoose(time)}
          >
            {label(time)}
            {time === chosen && (
              <span className={mergeClassNames(menuStyles.indicator, menuStyles.right)}>
                <Check aria-hidden />
              </span>
            )}
          </div>
        ))}
      </Toolkit.Content>
    </Toolkit.Portal>
  )
}

/** Scrolls the list alone: before it is placed it lies far outside the window, and the page would follow. */
function reveal(option: HTMLElement | null) {
  const list = option?.parentElement
  if (!option || !list) return
  const above = option.offsetTop - option.offsetHeight
  const below = option.offsetTop + 2 * option.offsetHeight - list.clientHeight
  // What is far away comes to the top, with the later times below it.
  const isFar = below > list.scrollTop + 2 * option.offsetHeight
  list.scrollTop = isFar ? above : Math.min(above, Math.max(below, list.scrollTop))
}
