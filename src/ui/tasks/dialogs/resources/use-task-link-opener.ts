/*
 * Turns a clicked path into a resource of the task by asking the backend where both really are and
 * comparing the answers. Lookups go through the query cache, and a counter shared by all clicks of
 * one hook drops those that were overtaken. The result is false when nothing matched.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useCallback, useRef } from 'react'
import type { FileResource, FolderResource, TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { FileLocation } from '#contract/requests/directories.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import type { OpenInPage } from '#ui/session/transcript/rows/content/files/open-in-page.ts'

/** Somebody may move a file at any time. */
const freshMs = 5_000

/**
 * Narrows the type for `open`, and spares a lookup for things no longer on disk.
 */
const hasPlace = (resource: TaskResourceRecord): resource is FileResource | FolderResource =>
  (resource.kind === 'file' || resource.kind === 'folder') && resource.onDisk

/** Opens what a link names in the page, when the task holds it. Of several clicks only the last counts. */
export function useTaskLinkOpener(
  resources: readonly TaskResourceRecord[] | undefined,
  open: (resource: FileResource | FolderResource, line?: number) => void,
): OpenInPage {
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  const newest = useRef(0)
  // Read after the waits, so a click uses the resources and `open` of that moment, and the
  // callback needn't change with them.
  const latest = useLatest({ resources, open })

  return useCallback(
    async ({ path, line }) => {
      const click = (newest.current += 1)
      const isOver = () => click !== newest.current
      // Never rejects: a failed lookup gives undefined, so one lost resource doesn't fail the
      // whole `Promise.all`.
      const locate = async (place: string): Promise<FileLocation | undefined> => {
        const queryKey = queryKeys.fileLocation(place)
        return queryClient
          .fetchQuery({ queryKey, queryFn: () => app.locateFile(place), staleTime: freshMs })
          .catch(() => undefined)
      }
      const location = await locate(path)
      // An overtaken click counts as handled, since false would say that the task doesn't hold the
      // path.
      if (isOver()) return true
      if (!location) return false
      // A resource held under its real path is then found in the cache without a second request.
      queryClient.setQueryData(queryKeys.fileLocation(location.path), location)
      const held = (latest.current.resources ?? []).filter(hasPlace)
      // Only located paths can be told apart: a link may lead through another folder.
      const places = await Promise.all(held.map((resource) => locate(resource.path)))
      if (isOver()) return true
      // `places` has the order of `held`, so the index pairs them. A failed lookup is undefined
      // there and equals no path.
      const found = held.find((_resource, index) => places[index]?.path === location.path)
      if (found) latest.current.open(found, line)
      return found !== undefined
    },
    [app, latest, queryClient],
  )
}
