import { TabActionsMenuButton } from '#ui/session/workspace/strips/tab-menus.tsx'
import type { RailItem } from '../rail/rail-sections.ts'
import type { TaskPage } from '../task-page.ts'
import { useItemMenu } from './use-item-menu.tsx'

/** For the header of a pane: what the row of the rail offers too. */
export const ItemMenuButton = ({ page, item }: { page: TaskPage; item: RailItem }) => (
  <TabActionsMenuButton menu={useItemMenu(page, item)} />
)
