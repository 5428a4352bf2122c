import { ChevronLeft } from 'lucide-react'
import { useEffectEvent, useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from 'react'
import { useDeferredMenuOpen } from '#ui/components/menus/sub-menu.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { layerCollisionPadding } from '#ui/components/primitives/layers/layer-contexts.ts'
import type { MenuParts } from '#ui/components/menus/menu-kinds.ts'

interface MenuSubmenuProps {
  label: string
  icon?: IconComponent | undefined
  /** Stands at the end of the trigger, such as what is chosen now. */
  hint?: ReactNode
  parts: MenuParts
  children: ReactNode
}

const widestCover = `calc(100vw - ${2 * layerCollisionPadding}px)`

/** Where there is no room beside the menu, as on a phone, the submenu covers it and leads back. */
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

/** Stands in an open submenu, and tells when that fits on neither side of its trigger. */
export function SubmenuRoomProbe({ triggerRef, onNoRoom }: SubmenuRoomProbeProps) {
  const probe = useRef<HTMLSpanElement>(null)
  const reportNoRoom = useEffectEvent(onNoRoom)
  useLayoutEffect(() => {
    const panel = probe.current?.closest<HTMLElement>('[role="menu"]')
    const trigger = triggerRef.current
    if (!panel || !trigger) return undefined
    // What it lists may still be read, and widen it.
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

/** The toolkit has squeezed it into the room that there is. */
function naturalWidthOf(panel: HTMLElement): number {
  const { maxWidth } = panel.style
  panel.style.maxWidth = 'none'
  const width = panel.offsetWidth
  panel.style.maxWidth = maxWidth
  return width
}
