import { Ellipsis, Trash2 } from 'lucide-react'
import type { ComponentProps, ReactElement, ReactNode, SyntheticEvent } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SectionedContextMenu, SectionedDropdownMenu } from '#ui/work/menus/drawing/sectioned-menus.tsx'
import type { MenuSection } from '#ui/work/menus/menu-section.ts'
import type { DraftMenu } from './session-preview-tab.tsx'

/** The menu of a tab. */
export interface TabMenu {
  sections: readonly MenuSection[]
  /** A question that an entry of the menu has opened. It is drawn apart, because the menu has closed by then. */
  dialog?: ReactNode
}

interface TabActionsMenuButtonProps {
  menu: TabMenu
  /** Replaces the small default button. */
  trigger?: ReactElement
}

/** A button that opens a tab's menu, for lists of hidden tabs and for the headers of panes. */
export const TabActionsMenuButton = ({ menu, trigger = <TabActionsButton /> }: TabActionsMenuButtonProps) => (
  <>
    <SectionedDropdownMenu align="end" sections={menu.sections} trigger={trigger} />
    {menu.dialog}
  </>
)

/** Keeps an event from the surrounding tab: it would also select or drag the tab, or keep a preview. */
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
  /** Null in a pane without menus for its tabs. */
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

/** Answers the menu of each draft's tab. `onDiscard` asks before it deletes text. */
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
