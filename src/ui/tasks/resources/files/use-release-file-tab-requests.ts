import { useEffect, useEffectEvent } from 'react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { settlePaneRequest } from '#ui/foundation/routes/pane-requests.ts'
import { selectionKey } from '#ui/work/tasks/selection.ts'

/** What a file's tab was asked to show is forgotten with the tab: its next one begins anew. */
export function useReleaseFileTabRequests(
  taskId: string,
  resources: readonly TaskResourceRecord[] | undefined,
  isShown: (tabKey: string) => boolean,
): void {
  const shown = (resources ?? [])
    .filter(({ kind, id }) => kind === 'file' && isShown(selectionKey({ kind: 'resource', resourceId: id })))
    .map(({ id }) => id)
    .join('\0')
  const release = useEffectEvent((ids: string) => {
    const kept = new Set(shown.split('\0'))
    for (const id of ids.split('\0')) if (id && !kept.has(id)) settlePaneRequest(`file:${id}`)
  })
  useEffect(() => () => release(shown), [shown])
  useEffect(
    () => () => {
      for (const id of shown.split('\0')) if (id) settlePaneRequest(`file:${id}`)
    },
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- those that are shown when the task goes
    [taskId],
  )
}
