/*
 * Builds the actions of a preview once, for more than one kind of menu. The caller passes the
 * `parts` of its menu, and the items are drawn with them, so the same list fits a dropdown or a
 * context menu. `PreviewActionsMenu` is the dropdown behind the ellipsis button. Most entries
 * depend on an optional prop and are left out without it.
 */
import { Ellipsis, ExternalLink, FileSearch, PanelTop, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { providerNames, type ProviderId } from '#common/providers/provider-ids.ts'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { openExternalAddress, safeLink } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { dropdownMenuParts, type MenuParts } from '#ui/components/menus/menu-kinds.ts'
import styles from './panes.module.css'

export interface PreviewActionsProps {
  /** The item's address, where it has a page of its own on a host. */
  address?: { url: string; provider: ProviderId } | undefined
  onOpenFullView?: (() => void) | undefined
  onClose: () => void
  /** The header has no room for a close button. */
  compact: boolean
  /** What can be done with the item itself. */
  itemActions?: ReactNode
  /** What can be done with the panel that the item stands in. */
  panelActions?: ReactNode
  /** On a phone, where files are found. */
  onGoToFile?: (() => void) | undefined
}

/**
 * Counts just the full view and an address that `safeLink` accepts, not the close item, the file
 * search or `itemActions`. It decides whether a separator stands before the panel submenu: in a
 * compact menu with panel actions alone, the close item has already brought one.
 */
export const hasOwnActions = ({ address, onOpenFullView }: PreviewActionsProps) =>
  onOpenFullView !== undefined || safeLink(address?.url) !== undefined

/**
 * `parts` is split off, and the remaining props stay whole because `hasOwnActions` takes them too.
 */
export function PreviewActionItems({ parts, ...props }: PreviewActionsProps & { parts: MenuParts }) {
  const t = useTranslation()
  // These must belong to the menu around them. Going to a file is offered when `parts` is the very
  // `dropdownMenuParts` object, so a copy of it would lose that item.
  const { Item, Separator } = parts
  const { address, compact, onClose, onGoToFile, onOpenFullView, itemActions, panelActions } = props
  return (
    <>
      {compact && (
        <>
          <Item onSelect={onClose}>
            <X aria-hidden className={iconClass()} />
            {t('dashboard.preview.close')}
          </Item>
          <Separator />
        </>
      )}
      {onOpenFullView && (
        <Item handsOffFocus onSelect={onOpenFullView}>
          <PanelTop aria-hidden className={iconClass()} />
          {t('dashboard.preview.openTaskPage')}
        </Item>
      )}
      {address && safeLink(address.url) && (
        <Item onSelect={() => openExternalAddress(address.url)}>
          <ExternalLink aria-hidden className={iconClass()} />
          {t('taskPreview.openOn', { provider: providerNames[address.provider] })}
        </Item>
      )}
      {compact && onGoToFile && parts === dropdownMenuParts && <GoToFileMenuItem onOpen={onGoToFile} Item={Item} />}
      {itemActions && (
        <>
          <Separator />
          {itemActions}
        </>
      )}
      {panelActions && (
        <>
          {hasOwnActions(props) && <Separator />}
          <PanelSubmenu parts={parts}>{panelActions}</PanelSubmenu>
        </>
      )}
    </>
  )
}

/**
 * Takes `Item` from its caller, so that it is drawn with the same parts as its siblings.
 */
function GoToFileMenuItem({ Item, onOpen }: { Item: MenuParts['Item']; onOpen: () => void }) {
  const t = useTranslation()
  return (
    <Item handsOffFocus onSelect={onOpen}>
      <FileSearch aria-hidden className={iconClass()} />
      {t('files.phone.goToFileMenuItem')}
    </Item>
  )
}

/**
 * Keeps the panel's actions one level down, apart from those of the item itself.
 */
function PanelSubmenu({ parts, children }: { parts: MenuParts; children: ReactNode }) {
  const t = useTranslation()
  const { Sub, SubContent, SubTrigger } = parts
  return (
    <Sub>
      <SubTrigger>{t('task.actions.panel')}</SubTrigger>
      <SubContent>{children}</SubContent>
    </Sub>
  )
}

/**
 * Passes `dropdownMenuParts` itself, which meets the identity check for the file item. The
 * address, handlers and extra actions go through untouched.
 */
export function PreviewActionsMenu(props: PreviewActionsProps) {
  const t = useTranslation()
  return (
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger asChild>
        <IconButton size="xs" label={t('dashboard.preview.actions')}>
          <Ellipsis aria-hidden />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className={styles.menu}>
        <PreviewActionItems {...props} parts={dropdownMenuParts} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
