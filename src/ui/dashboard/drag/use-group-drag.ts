import { useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { TaskGroup } from '#common/tasks/organising.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLatest } from '#ui/session/composer/use-latest.ts'
import { useReorderTaskGroup } from '#ui/tasks/data/task-groups.ts'
import { groupReorderAnchor } from '#ui/tasks/dialogs/groups/group-order.ts'
import { createGroupDragController } from './gesture/group-drag.ts'

interface GroupDragOptions {
  root: HTMLElement | null
  groups: readonly TaskGroup[]
  /** The groups that stand in the list, in its order. */
  shownIds: readonly string[]
}

/** Lets a person put the groups of their tasks into another order. */
export function useGroupDrag({ root, groups, shownIds }: GroupDragOptions): void {
  const t = useTranslation()
  const queryClient = useQueryClient()
  const { mutateAsync: reorder } = useReorderTaskGroup()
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
    try {
      await reorder({ groupId, anchor })
      announceText(t('dashboard.drop.groupMoved', { name: group.name, position: index + 1, count: shownIds.length }))
    } catch {
      // The notice has told why. The groups stand as the back end has them.
      void queryClient.invalidateQueries({ queryKey })
    }
  }
  const latest = useLatest({ move, shownIds })
  useEffect(() => {
    if (!root) return
    return createGroupDragController(root, {
      groupIds: () => latest.current.shownIds,
      onMove: (groupId, index) => void latest.current.move(groupId, index),
    })
  }, [root, latest])
}
