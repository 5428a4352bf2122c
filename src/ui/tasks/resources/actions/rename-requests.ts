import { createRequestChannel, useAnswer } from '#ui/foundation/request-channel.ts'

const renameRequests = createRequestChannel<true>({ retain: { ttlMs: 10_000 } })

/** Has the view of a resource rename it, for menus and tabs. The view may still be on its way to the screen. */
export const requestResourceRename = (resourceId: string): void => renameRequests.request(resourceId, true)

export function useRenameRequests(resourceId: string, enabled: boolean, start: () => void): void {
  useAnswer(
    renameRequests,
    (key) => {
      if (!enabled || key !== resourceId) return false
      start()
      return true
    },
    [resourceId, enabled],
  )
}
