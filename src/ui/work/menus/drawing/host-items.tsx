/*
 * Two menu items that need hooks of their own, drawn with whichever `Item` they are given, so they
 * suit a dropdown and a context menu alike. One reads a link's state again and turns a failure
 * into a toast, and the other hands a path to the shell's file manager.
 */
import { FolderOpen } from 'lucide-react'
import type { ComponentType } from 'react'
import { AsyncActionMenuItem } from '#ui/components/menus/action-items.tsx'
import type { MenuItemProps } from '#ui/components/menus/menu-parts.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { revealLabelKey, useShellCapabilities } from '#ui/foundation/host/shell-capabilities.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRevealInFileManager } from '#ui/shell/hosts/host-operations.ts'
import type { RefreshLinkEntry } from '../menu-section.ts'

interface RefreshLinkMenuItemProps {
  Item: ComponentType<MenuItemProps>
  item: Pick<RefreshLinkEntry, 'onRefresh'>
  closeMenu: () => void
}

export function RefreshLinkMenuItem({ Item, item, closeMenu }: RefreshLinkMenuItemProps) {
  const t = useTranslation()
  // Catches the rejection itself, so the promise that `AsyncActionMenuItem` gets fulfils even when
  // the refresh has failed.
  async function refresh() {
    try {
      await item.onRefresh()
    } catch (err) {
      toast.error({ title: t('taskDetail.action.refreshLinkFailed'), cause: err })
    }
  }
  return (
    <AsyncActionMenuItem Item={Item} label={t('taskDetail.action.refreshLink')} run={refresh} closeMenu={closeMenu} />
  )
}

export function RevealInFileManagerMenuItem({ Item, path }: { Item: ComponentType<MenuItemProps>; path: string }) {
  const t = useTranslation()
  const { reveal: canReveal } = useShellCapabilities()
  const { mutate: reveal } = useRevealInFileManager()
  // Stands after the hooks, because React needs the same hooks in every render, even in one that
  // draws nothing.
  if (!canReveal) return null
  return (
    <Item onSelect={() => reveal(path)}>
      <FolderOpen aria-hidden className={iconClass()} />
      {t(revealLabelKey())}
    </Item>
  )
}
