import { useEffect, useSyncExternalStore } from 'react'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import type { DiffViewState } from '#ui/foundation/helpers/diff-view-state.ts'
import { createRequestChannel } from '#ui/foundation/request-channel.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'

export interface OpenChangesRequest {
  taskId: string
  origin: DiffViewState
}

/** Requests to show changes. They are kept for a moment, because the page that answers may only be opening. */
const requests = createRequestChannel<OpenChangesRequest>({ retain: { ttlMs: 5000 } })

/** Asks the task's page to show changes, also when it is only opening. */
export const requestChanges = (request: OpenChangesRequest): void => requests.request(request.taskId, request)

export type ChangesPlace = 'overlay' | 'panel' | 'elsewhere'

interface PlaceFacts {
  /** The person wants to commit. */
  commitMode: boolean
  /** The overlay is wide enough for its tree of files. */
  drawsTree: boolean
  hostsPanel: boolean
}

/**
 * Decides whether changes open in the side panel or the overlay. Commits are written in the panel, and it also takes
 * what the overlay has no room for.
 */
export function decideChangesPlace({ commitMode, drawsTree, hostsPanel }: PlaceFacts): ChangesPlace {
  if (hostsPanel && (commitMode || !drawsTree)) return 'panel'
  return drawsTree ? 'overlay' : 'elsewhere'
}

interface ChangesHost {
  /** Undefined where the page has no overlay for changes. */
  onOverlay: ((request: OpenChangesRequest) => void) | undefined
  panel: { taskId: string; show: (origin: DiffViewState) => void } | undefined
}

const roomForTree = matchMedia('(width >= 776px)')

/** Whether the window is wide enough for the overlay's list beside the code. */
export const useRoomForTree = (): boolean =>
  useSyncExternalStore(
    (listener) => {
      roomForTree.addEventListener('change', listener)
      return () => roomForTree.removeEventListener('change', listener)
    },
    () => roomForTree.matches,
  )

/** Makes the calling page answer requests to show a task's changes. */
export function useOpenChangesHere(host: ChangesHost): void {
  const latest = useLatest({ ...host, isCompact: useCompactLayout() })
  useEffect(
    () =>
      requests.answer((_taskId, request) => {
        const { onOverlay, panel, isCompact } = latest.current
        const hostsPanel = panel?.taskId === request.taskId
        const place = decideChangesPlace({
          commitMode: request.origin.commitMode === true,
          drawsTree: onOverlay !== undefined && !isCompact && roomForTree.matches,
          hostsPanel,
        })
        if (place === 'overlay') onOverlay?.(request)
        else if (place === 'panel') panel?.show(request.origin)
        return place !== 'elsewhere'
      }),
    [latest],
  )
}
