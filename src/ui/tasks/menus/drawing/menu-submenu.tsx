/*
 * Draws a submenu that changes its form when there is room on neither side of its trigger.
 * `SubmenuRoomProbe` sits inside the open content, measures after its renders and reports a lack
 * of room, upon which `MenuSubmenu` adds a row on top that leads back. The change goes one way:
 * nothing here resets `coversMenu` while the component stays mounted.
 */
import { ChevronLeft } from 'lucide-react'
import { useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from 'react'
import { useDeferredMenuOpen } from '#ui/components/menus/sub-menu.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { layerCollisionPadding } from '#ui/components/primitives/layers/layer-contexts.ts'
import type { MenuParts } from './menu-kinds.ts'

interface MenuSubmenuProps {
  label: string
  icon?: IconComponent | undefined
  parts: MenuParts
  children: ReactNode
}

/** Where there is no room beside the menu, as on a phone, the submenu covers it and leads back. */
export function MenuSubmenu({ label, icon: Icon, parts, children }: MenuSubmenuProps) {
  const { sub, trigger, content, close } = useDeferredMenuOpen()
  const [coversMenu, setCoversMenu] = useState(false)
  return (
    <parts.Sub {...sub}>
      <parts.SubTrigger {...trigger}>
        {Icon && <Icon aria-hidden className={iconClass()} />}
        {label}
      </parts.SubTrigger>
      <parts.SubContent {...content}>
        <SubmenuRoomProbe triggerRef={trigger.ref} onNoRoom={() => setCoversMenu(true)} />
        {coversMenu && (
          <>
            <parts.Item
              onSelect={(event) => {
                // Prevents what a selection does by default, so that only `close` acts and the
                // person returns to the menu around this one.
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
  // Without a dependency list this runs after each render of the probe, and as a layout effect it
  // does so before the browser paints. Repeated reports come to rest, since setting `coversMenu`
  // to true again changes nothing.
  useLayoutEffect(() => {
    // The hidden span has no size of its own; it is only a foothold from which to find the menu
    // panel around it.
    const panel = probe.current?.closest<HTMLElement>('[role="menu"]')
    const trigger = triggerRef.current?.getBoundingClientRect()
    if (!panel || !trigger) return
    // Room on one side is enough. If the panel were 200 wide and the padding 8, 208 would be
    // needed: 150 on the left and 180 on the right is reported, 150 and 208 is not.
    const needed = panel.offsetWidth + layerCollisionPadding
    if (trigger.left < needed && innerWidth - trigger.right < needed) onNoRoom()
  })
  return <span ref={probe} hidden />
}
