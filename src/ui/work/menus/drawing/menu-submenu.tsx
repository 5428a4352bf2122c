import { ChevronLeft } from 'lucide-react'
import { useEffectEvent, useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from 'react'
import { useDeferredMenuOpen } from '#ui/components/menus/sub-menu.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { layerCollisionPadding } from '#ui/components/primitives/layers/layer-contexts.ts'
import type { MenuParts } from '#ui/components/menus/menu-kinds.ts'

interface MenuSubmenuProps {
  label: string
  icon?: IconComponent | undefined
  /** Stands at the end of the item, such as the current choice. */
  hint?: ReactNode
  parts: MenuParts
  children: ReactNode
}

const widestCover = `calc(100vw - ${2 * layerCollisionPadding}px)`

/** A submenu that covers its parent menu where there is no room beside that, as on a phone. An item then leads back. */
export function MenuSubmenu({ label, icon: Icon, hint, parts, children }: MenuSubmenuProps) {
  const { sub, trigger, content, close } = useDeferredMenuOpen()
  const [coversMenu, setCoversMenu] = useState(false)
  return (
    <parts.Sub {...sub}>
      <parts.SubTrigger {...trigger}>
        {Icon && <Icon aria-hidden className={iconClass()} />}
        {label}
        {hint}
      </parts.SubTrigger>
      <parts.SubContent {...content} style={coversMenu ? { maxWidth: widestCover } : undefined}>
        <SubmenuRoomProbe triggerRef={trigger.ref} onNoRoom={() => setCoversMenu(true)} />
        {coversMenu && (
          <>
            <parts.Item
              onSelect={(event) => {
                event.preventDefault()
                close()
              }}
            >
              <ChevronLeft aria-hidden className={iconClass()} />
              {label}
            </parts.Item>
            <parts.Separator />
          </>
        )}
        {children}
      </parts.SubContent>
    </parts.Sub>
  )
}

interface SubmenuRoomProbeProps {
  triggerRef: RefObject<HTMLElement | null>
  onNoRoom: () => void
}

/** Measures an open submenu, and calls `onNoRoom` when it fits on neither side of its trigger. */
export function SubmenuRoomProbe({ triggerRef, onNoRoom }: SubmenuRoomProbeProps) {
  const probe = useRef<HTMLSpanElement>(null)
  const reportNoRoom = useEffectEvent(onNoRoom)
  useLayoutEffect(() => {
    const panel = probe.current?.closest<HTMLElement>('[role="menu"]')
    const trigger = triggerRef.current
    if (!panel || !trigger) return undefined
    // The submenu's entries may still be loading, and widen it when they come.
    const sizes = new ResizeObserver(() => {
      const { left, right } = trigger.getBoundingClientRect()
      const needed = naturalWidthOf(panel) + layerCollisionPadding
      if (left < needed && innerWidth - right < needed) reportNoRoom()
    })
    sizes.observe(panel)
    return () => sizes.disconnect()
  }, [triggerRef])
  return <span ref={probe} hidden />
}

/** The width that a panel would have if the menu library hadn't squeezed it into the available room. */
function naturalWidthOf(panel: HTMLElement): number {
  const { maxWidth } = panel.style
  panel.style.maxWidth = 'none'
  const width = panel.offsetWidth
  panel.style.maxWidth = maxWidth
  return width
}
