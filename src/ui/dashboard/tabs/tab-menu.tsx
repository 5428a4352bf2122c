/*
 * Builds the context menu of a dashboard tab. `dashboardTabMenuActions` binds the commands to one
 * tab and works out from its place in the list what is possible; `TabMenu` draws the items from
 * that. Renaming, icon, copying, moving and deleting concern this tab and go through those
 * callbacks, while counts, position and size are settings for all tabs, which their items read and
 * write themselves. Position and size share one submenu of choices, and the icons have a
 * searchable one.
 */
import { PanelLeft, Scaling } from 'lucide-react'
import { useState } from 'react'
import type { DashboardView } from '#common/tasks/organising.ts'
import { railSizes, tabPlacements } from '#contract/settings/choices.ts'
import {
  ContextMenuCheckboxItem,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuRadioGroup,
  ContextMenuRadioItem,
  ContextMenuSeparator,
  ContextMenuSub,
  ContextMenuSubContent,
  ContextMenuSubTrigger,
} from '#ui/components/menus/context-menu.tsx'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { contextMenuParts } from '#ui/components/menus/menu-kinds.ts'
import { MenuRowLabel } from '#ui/components/menus/menu-labels.tsx'
import { SearchableSubContent } from '#ui/components/menus/searchable-sub-content.tsx'
import type { TabActions } from './use-dashboard-tabs.ts'
import { iconNameOfTab, readViewIcon, tabIcons, viewIcons, type ViewIcon } from './view-icons.ts'

/** What can be done with a tab. */
export interface TabMenuActions {
  tab: DashboardView
  /**
   * The three flags decide whether an item is there at all, as nothing is shown disabled.
   */
  canMoveLeft: boolean
  canMoveRight: boolean
  canDelete: boolean
  onRename: () => void
  /** Null: the one that says how the tab shows its tasks. */
  onChangeIcon: (icon: ViewIcon | null) => void
  onDuplicate: () => void
  /**
   * -1 is one place to the left, 1 one to the right.
   */
  onMove: (direction: -1 | 1) => void
  onDelete: () => void
}

/**
 * Deleting is only requested from here, so that the owner of the command can ask first.
 */
type TabCommands = Pick<TabActions, 'setIcon' | 'duplicate' | 'move'> & { requestDelete: (tab: DashboardView) => void }

export function dashboardTabMenuActions(
  tab: DashboardView,
  tabs: readonly DashboardView[],
  commands: TabCommands,
  onRename: () => void,
): TabMenuActions {
  // Compares by identity, so `tab` has to be the very object from `tabs`. In a list of three the
  // first has index 0 and can only go right, the last has 2 and can only go left. A copy would
  // give -1, which looks like a tab that can go right.
  const index = tabs.indexOf(tab)
  return {
    tab,
    canMoveLeft: index > 0,
    canMoveRight: index < tabs.length - 1,
    canDelete: tabs.length > 1,
    onRename,
    onChangeIcon: (icon) => commands.setIcon(tab, icon),
    onDuplicate: () => commands.duplicate(tab),
    onMove: (direction) => commands.move(tab, direction),
    onDelete: () => commands.requestDelete(tab),
  }
}

/**
 * A lone tab gets neither move item, and the delete item goes together with the separator above
 * it.
 */
export function TabMenu(actions: TabMenuActions) {
  const { tab, canMoveLeft, canMoveRight, canDelete, onRename, onChangeIcon, onDuplicate, onMove, onDelete } = actions
  const t = useTranslation()
  return (
    <ContextMenuContent>
      <ContextMenuItem handsOffFocus onSelect={onRename}>
        {t('dashboard.tabs.rename')}
      </ContextMenuItem>
      <ViewIconSubmenu tab={tab} onChange={onChangeIcon} />
      <ContextMenuItem onSelect={onDuplicate}>{t('dashboard.tabs.duplicate')}</ContextMenuItem>
      {canMoveLeft && <ContextMenuItem onSelect={() => onMove(-1)}>{t('dashboard.tabs.moveLeft')}</ContextMenuItem>}
      {canMoveRight && <ContextMenuItem onSelect={() => onMove(1)}>{t('dashboard.tabs.moveRight')}</ContextMenuItem>}
      <ContextMenuSeparator />
      <ShowTabCountsItem />
      <TabPositionSubmenu />
      <TabSizeSubmenu />
      {canDelete && (
        <>
          <ContextMenuSeparator />
          <ContextMenuItem variant="destructive" handsOffFocus onSelect={onDelete}>
            {t('dashboard.tabs.delete')}
          </ContextMenuItem>
        </>
      )}
    </ContextMenuContent>
  )
}

function ShowTabCountsItem() {
  const t = useTranslation()
  // The choices are booleans, so the setter fits the checkbox without a conversion.
  const [showsCounts, setShowsCounts] = useChoiceSetting('dashboard.tabCounts', [true, false], true)
  return (
    <ContextMenuCheckboxItem checked={showsCounts} onCheckedChange={setShowsCounts}>
      {t('dashboard.tabs.showCounts')}
    </ContextMenuCheckboxItem>
  )
}

/**
 * Shared by both submenus below, so that they can't differ in the key, the choices or the default.
 */
const useTabPlacement = () => useChoiceSetting('dashboard.tabPlacement', tabPlacements, 'row')

function TabPositionSubmenu() {
  const t = useTranslation()
  const [placement, setPlacement] = useTabPlacement()
  return (
    <ChoiceSubmenu
      icon={PanelLeft}
      label={t('dashboard.tabs.position')}
      value={placement}
      options={tabPlacements.map((value) => ({ value, name: t(`settings.dashboardTabs.placement.${value}`) }))}
      onChange={setPlacement}
    />
  )
}

/** Only tabs at the side have a size. */
function TabSizeSubmenu() {
  const t = useTranslation()
  const [placement] = useTabPlacement()
  const [size, setSize] = useChoiceSetting('dashboard.railSize', railSizes, 'large')
  // Stands below the hooks because React needs the same ones in each render, also when the
  // placement changes while the menu is open.
  if (placement !== 'side') return null
  return (
    <ChoiceSubmenu
      icon={Scaling}
      label={t('dashboard.tabs.size')}
      value={size}
      options={railSizes.map((value) => ({ value, name: t(`settings.dashboardTabs.railSize.${value}`) }))}
      onChange={setSize}
    />
  )
}

/**
 * `Value` ties the options to the callback: a caller with a fixed set of choices gets back one of
 * them and not just a string.
 */
interface ChoiceSubmenuProps<Value extends string> {
  icon: IconComponent
  label: string
  value: Value
  options: readonly { value: Value; name: string }[]
  onChange: (value: Value) => void
}

/**
 * The row shows the name of the present choice as its hint, or none if `value` isn't among the
 * options.
 */
function ChoiceSubmenu<Value extends string>({
  icon: Icon,
  label,
  value,
  options,
  onChange,
}: ChoiceSubmenuProps<Value>) {
  return (
    <ContextMenuSub>
      <ContextMenuSubTrigger>
        <Icon aria-hidden className={iconClass()} />
        <MenuRowLabel label={label} hint={options.find((option) => option.value === value)?.name} />
      </ContextMenuSubTrigger>
      <ContextMenuSubContent>
        <ContextMenuRadioGroup
          aria-label={label}
          value={value}
          onValueChange={(next) => {
            // The radio group reports a plain string. Looking it up gives the typed value back,
            // and a string that is no option changes nothing.
            const option = options.find((each) => each.value === next)
            if (option) onChange(option.value)
          }}
        >
          {options.map((option) => (
            <ContextMenuRadioItem key={option.value} value={option.value}>
              {option.name}
            </ContextMenuRadioItem>
          ))}
        </ContextMenuRadioGroup>
      </ContextMenuSubContent>
    </ContextMenuSub>
  )
}

interface ViewIconSubmenuProps {
  tab: DashboardView
  onChange: TabMenuActions['onChangeIcon']
}

/**
 * The group only marks the present icon. The choice is reported by each item itself, as the
 * default item has to send null and not the name of an icon.
 */
function ViewIconSubmenu({ tab, onChange }: ViewIconSubmenuProps) {
  const t = useTranslation()
  const [query, setQuery] = useState('')
  // The icon that the tab shows now, also where none was chosen for it. The name starts with a
  // capital because JSX would take a small one for an HTML tag.
  const Shown = tabIcons[iconNameOfTab(tab)]
  const words = query.trim().toLocaleLowerCase(t.locale)
  const nameOf = (icon: ViewIcon) => t(`dashboard.viewIcon.name.${icon}`)
  // Searches the translated names and not the keys, and keeps the order of `viewIcons`. A blank
  // query is part of each name, so it finds all icons; only then is the default item offered too.
  const found = (Object.keys(viewIcons) as ViewIcon[]).filter((icon) =>
    nameOf(icon).toLocaleLowerCase(t.locale).includes(words),
  )
  // Opening and closing both empty the query, so a search doesn't outlast the submenu.
  return (
    <ContextMenuSub onOpenChange={() => setQuery('')}>
      <ContextMenuSubTrigger>
        <Shown aria-hidden className={iconClass()} />
        {t('dashboard.tabs.icon')}
      </ContextMenuSubTrigger>
      <SearchableSubContent
        parts={contextMenuParts}
        query={query}
        onQuery={setQuery}
        placeholder={t('dashboard.viewIcon.search')}
      >
        <ContextMenuRadioGroup aria-label={t('dashboard.viewIcon.title')} value={readViewIcon(tab.icon) ?? ''}>
          {!words && (
            <ContextMenuRadioItem value="" onSelect={() => onChange(null)}>
              {t('dashboard.tabs.iconDefault')}
            </ContextMenuRadioItem>
          )}
          {found.map((icon) => {
            const Icon = viewIcons[icon]
            return (
              <ContextMenuRadioItem key={icon} value={icon} onSelect={() => onChange(icon)}>
                <Icon aria-hidden className={iconClass()} />
                {nameOf(icon)}
              </ContextMenuRadioItem>
            )
          })}
        </ContextMenuRadioGroup>
      </SearchableSubContent>
    </ContextMenuSub>
  )
}
