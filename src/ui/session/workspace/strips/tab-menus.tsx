import { Ellipsis, Trash2 } from 'lucide-react'
import type { ComponentProps, ReactElement, ReactNode, SyntheticEvent } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SectionedContextMenu, SectionedDropdownMenu } from '#ui/work/menus/drawing/sectioned-menus.tsx'
import type { MenuSection } from '#ui/work/menus/menu-section.ts'
import type { DraftMenu } from './session-preview-tab.tsx'

/** What the place that holds a tab offers for it. */
export interface TabMenu {
  sections: readonly MenuSection[]
  /** Asked by an entry of the menu, which is gone by then. */
  dialog?: ReactNode
}

interface TabActionsMenuButtonProps {
  menu: TabMenu
  /** In place of a small button. */
  trigger?: ReactElement
}

/** For a tab whose own strip doesn't show it, and for the header of a pane. */
export const TabActionsMenuButton = ({ menu, trigger = <TabActionsButton /> }: TabActionsMenuButtonProps) => (
  <>
    <SectionedDropdownMenu align="end" sections={menu.sections} trigger={trigger} />
    {menu.dialog}
  </>
)

/** A press on it would also choose the tab around it, drag it, or keep a preview. */
const keepFromTab = (event: SyntheticEvent) => event.stopPropagation()

function TabActionsButton(props: Partial<ComponentProps<typeof IconButton>>) {
  const t = useTranslation()
  return (
    <IconButton
      {...props}
      size="xs"
      label={t('taskDetail.action.tabActions')}
      onPointerDown={(event) => {
        keepFromTab(event)
        props.onPointerDown?.(event)
      }}
      onMouseDown={keepFromTab}
      onClick={keepFromTab}
      onDoubleClick={keepFromTab}
    >
      <Ellipsis />
    </IconButton>
  )
}

interface PaneTabContextMenuProps {
  /** Null in a pane that offers nothing for its tabs. */
  menu: TabMenu | null
  children: ReactElement
}

export function PaneTabContextMenu({ menu, children }: PaneTabContextMenuProps) {
  if (!menu) return children
  return (
    <>
      <SectionedContextMenu sections={menu.sections}>{() => children}</SectionedContextMenu>
      {menu.dialog}
    </>
  )
}

/** Makes the menu of each draft's tab. `onDiscard` asks before a text is lost. */
export const draftTabMenu =
  (t: Translator, onDiscard: (draftKey: string) => void) =>
  (draftKey: string): DraftMenu => {
    const menu: TabMenu = {
      sections: [
        {
          id: 'draft',
          items: [
            {
              id: 'discard-draft',
              type: 'action',
              label: t('taskDetail.action.discardDraft'),
              icon: Trash2,
              variant: 'destructive',
              handsOffFocus: true,
              onSelect: () => onDiscard(draftKey),
            },
          ],
        },
      ],
    }
    return {
      wrapTab: (tab) => <PaneTabContextMenu menu={menu}>{tab}</PaneTabContextMenu>,
      hiddenListActions: <TabActionsMenuButton menu={menu} />,
    }
  }
