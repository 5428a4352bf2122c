import { useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { TaskGroup } from '#common/tasks/organising.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { useMoveTaskGroup } from '#ui/dashboard/menus/groups/group-changes.ts'
import { groupReorderAnchor } from '#ui/tasks/dialogs/groups/group-order.ts'
import { createGroupDragController, headingAttribute } from './gesture/group-drag.ts'

interface GroupDragOptions {
  root: HTMLElement | null
  groups: readonly TaskGroup[]
  /** The groups that stand in the list, in its order. */
  shownIds: readonly string[]
}

/**
 * Lets a person put the groups of their tasks into another order. `moveFocused` does it by key with the group whose
 * heading has the focus, and answers whether there is one.
 */
export function useGroupDrag({ root, groups, shownIds }: GroupDragOptions): {
  moveFocused: (steps: number) => boolean
} {
  const queryClient = useQueryClient()
  const send = useMoveTaskGroup()
  async function move(groupId: string, index: number): Promise<void> {
    const anchor = groupReorderAnchor(shownIds, groupId, index)
    const group = groups.find(({ id }) => id === groupId)
    if (!anchor || !group) return
    const queryKey = queryKeys.taskGroups()
    queryClient.setQueryData<readonly TaskGroup[]>(queryKey, (known) => {
      const others = known?.filter(({ id }) => id !== groupId) ?? []
      const at = others.findIndex(({ id }) => id === ('after' in anchor ? anchor.after : anchor.before))
      return known && others.toSpliced('after' in anchor ? at + 1 : at, 0, group)
    })
    const isDone = await send({ groupId, name: group.name, anchor, position: index + 1, count: shownIds.length })
    // The groups stand as the back end has them.
    if (!isDone) void queryClient.invalidateQueries({ queryKey })
  }
  const latest = useLatest({ move, shownIds })
  useEffect(() => {
    if (!root) return
    return createGroupDragController(root, {
      groupIds: () => latest.current.shownIds,
      onMove: (groupId, index) => void latest.current.move(groupId, index),
    })
  }, [root, latest])
  return {
    moveFocused(steps) {
      const heading = root?.contains(document.activeElement) && document.activeElement?.closest(`[${headingAttribute}]`)
      const from = heading ? shownIds.indexOf(heading.getAttribute(headingAttribute) ?? '') : -1
      const groupId = shownIds[from]
      if (groupId === undefined) return false
      if (shownIds[from + steps] !== undefined) void move(groupId, from + steps)
      return true
    },
  }
}
