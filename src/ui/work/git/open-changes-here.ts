import { useEffect, useSyncExternalStore } from 'react'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import type { DiffViewState } from '#ui/foundation/helpers/diff-view-state.ts'
import { createRequestChannel } from '#ui/foundation/request-channel.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'

export interface OpenChangesRequest {
  taskId: string
  origin: DiffViewState
}

/** Whoever asks may be about to lead to the page that answers. */
const requests = createRequestChannel<OpenChangesRequest>({ retain: { ttlMs: 5000 } })

/** Shows changes of a task, in the page that is on screen or comes next. */
export const requestChanges = (request: OpenChangesRequest): void => requests.request(request.taskId, request)

export type ChangesPlace = 'overlay' | 'panel' | 'elsewhere'

interface PlaceFacts {
  /** The person wants to commit. */
  commitMode: boolean
  /** The overlay has room for its tree of files. */
  drawsTree: boolean
  hostsPanel: boolean
}

/** A commit is written in the panel, and so is what the overlay has no room for. */
export function decideChangesPlace({ commitMode, drawsTree, hostsPanel }: PlaceFacts): ChangesPlace {
  if (hostsPanel && (commitMode || !drawsTree)) return 'panel'
  return drawsTree ? 'overlay' : 'elsewhere'
}

interface ChangesHost {
  /** Undefined where there is no overlay of changes. */
  onOverlay: ((request: OpenChangesRequest) => void) | undefined
  panel: { taskId: string; show: (origin: DiffViewState) => void } | undefined
}

const roomForTree = matchMedia('(width >= 776px)')

/** Whether an overlay of changes has room for its list beside the code. */
export const useRoomForTree = (): boolean =>
  useSyncExternalStore(
    (listener) => {
      roomForTree.addEventListener('change', listener)
      return () => roomForTree.removeEventListener('change', listener)
    },
    () => roomForTree.matches,
  )

/** Makes the page a place that shows changes when somebody asks for them. */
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
