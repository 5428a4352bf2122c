/*
 * Publishes the title of the active item, with the number of other open ones, as the shown
 * preview, and clears it when nothing is active or the page goes away.
 */
import { useEffect } from 'react'
import { toWindowTitle } from '#contract/desktop-channels/window-context.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { shownPreview } from '#ui/shell/window/window-context.ts'
import { useTasks } from '#ui/work/tasks/tasks.ts'
import { usePendingLaunches } from '#ui/tasks/launch/pending-launches.ts'
import { openItemLinks } from '../items/open-item-links.ts'
import type { OpenItemsState } from './open-items.ts'

/** The window is named after the open item that the person works in. */
export function useWindowPreview({ open, active }: OpenItemsState): void {
  const { data: tasks } = useTasks()
  const links = usePageValue(openItemLinks)
  const launches = usePendingLaunches()
  // A task's name wins over a link's title, and a pending launch comes last, for a task that isn't
  // in the list yet.
  const name =
    tasks?.find(({ id }) => id === active)?.name ??
    links[active ?? '']?.title ??
    launches.find(({ launch }) => launch.taskId === active)?.launch.taskName
  const title = toWindowTitle(name ?? '')
  // Three open items give 2.
  const additional = open.length - 1
  useEffect(() => {
    if (active === null) return
    shownPreview.set({ title, additional })
    return () => shownPreview.set(null)
  }, [active, title, additional])
}
