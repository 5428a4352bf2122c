/*
 * A top bar button that opens a menu whose entries come from the host window, fetched anew at each
 * opening. Choosing an entry only notes its id; the host hears it once the menu has closed and the
 * focus has gone back. Each closing sends one answer, which is null when nothing was chosen.
 */
import { Menu } from 'lucide-react'
import { useRef, useState } from 'react'
import type { AppMenuItem } from '#contract/desktop-channels/app-menu.ts'
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { ariaKeyShortcuts, comboKeycaps } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { getHostWindow } from '#ui/components/primitives/hotkeys/host-commands.ts'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { Keycaps } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TopBarSlot } from '#ui/foundation/slots/slots.ts'
import styles from './top-bar.module.css'

/** Draws the menu that the main process describes, and tells it what was chosen. */
function AppMenuButton() {
  const t = useTranslation()
  const host = getHostWindow()
  const button = useRef<HTMLButtonElement>(null)
  // A ref, since the answer is read in a timeout after closing and no drawing depends on it.
  const chosen = useRef<string>(null)
  const [menus, setMenus] = useState<readonly AppMenuItem[]>([])
  const [isOpen, setOpen] = useState(false)
  // Stands after the hooks, which have to run in the same order on each render. A host without
  // this method gets no button.
  if (!host.popupAppMenu) return null

  async function open() {
    // The host is given the button's lower left corner, in coordinates of the viewport.
    const { left: x, bottom: y } = button.current!.getBoundingClientRect()
    setMenus(await host.popupAppMenu!({ x, y }))
    // Without this, closing the menu with no choice would send the id from the time before.
    chosen.current = null
    setOpen(true)
  }
  // Cut, paste and the commands of a pane act where the focus was, so it goes back there first.
  const answer = () =>
    setTimeout(() => logFailure('AppMenuButton.choose', Promise.resolve(host.chooseAppMenuItem?.(chosen.current))))
  // Opening waits for the host's entries, so the menu never shows an old list first, and it stays
  // closed if the request fails. Closing takes effect at once.
  return (
    <DropdownMenu
      open={isOpen}
      onOpenChange={(next) => (next ? logFailure('AppMenuButton.open', open()) : setOpen(false))}
    >
      <DropdownMenuTrigger asChild>
        <IconButton ref={button} label={t('topbar.appMenu')}>
          <Menu aria-hidden />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent onCloseAutoFocus={answer}>
        <Items items={menus} onChoose={(id) => (chosen.current = id)} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/**
 * Calls itself for submenus and hands the same `onChoose` down, so an entry at any depth ends up
 * in the one `chosen` ref.
 */
function Items({ items, onChoose }: { items: readonly AppMenuItem[]; onChoose: (id: string) => void }) {
  const t = useTranslation()
  const isMac = isMacPlatform()
  return items.map((item, index) => {
    // Keyed by its place in the list, where the other entries use their id.
    if (item.type === 'separator') return <DropdownMenuSeparator key={index} />
    if (item.type === 'submenu') {
      return (
        <DropdownMenuSub key={item.id}>
          <DropdownMenuSubTrigger disabled={!item.enabled}>{item.label}</DropdownMenuSubTrigger>
          <DropdownMenuSubContent>
            <Items items={item.items} onChoose={onChoose} />
          </DropdownMenuSubContent>
        </DropdownMenuSub>
      )
    }
    const { id, label, enabled, checked, combo } = item
    const props = {
      disabled: !enabled,
      'aria-keyshortcuts': combo ? ariaKeyShortcuts(combo, isMac) : undefined,
      // Only notes the choice. Acting here would come before the focus is back.
      onSelect: () => onChoose(id),
      children: (
        <>
          {label}
          {combo && (
            <span aria-hidden className={styles.menuKeys}>
              <Keycaps parts={comboKeycaps(combo, { isMac, t })} size="xs" />
            </span>
          )}
        </>
      ),
    }
    // `checked: false` still makes a checkbox entry, without its mark; only a missing value makes
    // a plain one.
    return checked === undefined ? (
      <DropdownMenuItem key={id} {...props} />
    ) : (
      <DropdownMenuCheckboxItem key={id} checked={checked} indicatorSide="right" {...props} />
    )
  })
}

export default { side: 'start', order: 10, Component: AppMenuButton } satisfies TopBarSlot
