/*
 * A small button that opens a menu of applications for a folder. `DeferredContent` supplies the
 * entries for the path and draws them with dropdown parts. The open state is held here, not left
 * to the menu, so that the content can close it through `closeMenu`.
 */
import { AppWindow } from 'lucide-react'
import { useState } from 'react'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useShellCapabilities } from '#ui/foundation/host/shell-capabilities.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { DeferredContent } from '#ui/work/menus/deferred/lazy-entries.tsx'
import { dropdownMenuParts } from '#ui/components/menus/menu-kinds.ts'

/** Opens a folder with an application of this computer. Nothing in a window that reaches none. */
export function OpenInButtons({ path }: { path: string }) {
  const t = useTranslation()
  const [isOpen, setOpen] = useState(false)
  // This early return has to stay below the other hooks, so that the same hooks run in the same
  // order whether or not the button is shown.
  if (!useShellCapabilities().editor) return null
  return (
    <DropdownMenu open={isOpen} onOpenChange={setOpen}>
      <DropdownMenuTrigger asChild>
        <IconButton size="xs" label={t('git.file.openInSubmenu')}>
          <AppWindow aria-hidden />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DeferredContent
          content={{ kind: 'open-in', path }}
          parts={dropdownMenuParts}
          closeMenu={() => setOpen(false)}
        />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
