import { useQueryClient } from '@tanstack/react-query'
import type { OrderAnchor, TaskGroup } from '#common/tasks/organising.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useReorderTaskGroup, useSetTaskGroup as useSendTaskGroup } from '#ui/work/tasks/task-groups.ts'

interface GroupAssignment {
  taskIds: readonly string[]
  /** The titles of the tasks; the first one is named. */
  titles: readonly string[]
  /** Null takes the tasks out of their groups. */
  groupId: string | null
  /** Null: there is nothing to say. */
  speak?: (text: string | null) => void
}

const speakAloud = (text: string | null) => text !== null && announceText(text)

/** Puts tasks into a group or takes them out, and says so. Answers whether it was done. */
export function useSetTaskGroup(): (change: GroupAssignment) => Promise<boolean> {
  const t = useTranslation()
  const { mutateAsync: send } = useSendTaskGroup({ failed: 'dashboard.group.setFailed' })
  const queryClient = useQueryClient()
  return async ({ taskIds, titles, groupId, speak = speakAloud }) => {
    try {
      await send({ taskIds: [...taskIds], groupId })
    } catch {
      // It has been told.
      speak(null)
      return false
    }
    const { length: count } = taskIds
    const [title = ''] = titles
    const groups = queryClient.getQueryData<readonly TaskGroup[]>(queryKeys.taskGroups())
    const group = groups?.find(({ id }) => id === groupId)?.name
    if (groupId === null) {
      speak(
        count === 1
          ? t('dashboard.group.announceRemoved', { title })
          : t('dashboard.group.announceRemovedMany', { count }),
      )
    } else if (group === undefined) speak(null)
    else {
      speak(
        count === 1
          ? t('dashboard.group.announceAdded', { title, group })
          : t('dashboard.group.announceAddedMany', { count, group }),
      )
    }
    return true
  }
}

interface GroupMove {
  groupId: string
  name: string
  anchor: OrderAnchor
  /** From 1, among `count` groups. */
  position: number
  count: number
}

/** Moves a group among the others, and says where it is. */
export function useMoveTaskGroup(): (move: GroupMove) => Promise<boolean> {
  const t = useTranslation()
  const { mutateAsync: send } = useReorderTaskGroup({ failed: 'taskGroup.menu.updateFailed' })
  return async ({ groupId, name, anchor, position, count }) => {
    try {
      await send({ groupId, anchor })
    } catch {
      return false
    }
    announceText(t('taskGroup.menu.announceMoved', { name, position, count }))
    return true
  }
}
