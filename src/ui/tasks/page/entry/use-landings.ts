import { useCallback, useEffect, useState, type RefObject } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { draftStarts } from '#ui/work/composer/draft-starts.ts'
import { slotOfSelection } from '../data/slot-of.ts'
import { createLayoutStore } from '../layout/page-layout.ts'
import { rememberedTaskSession } from '../layout/remembered-session.ts'
import { createPaneTabs, createSlotTabs, type TaskTabs } from '../layout/task-tabs.ts'
import { parsePreviewId } from '#ui/work/tasks/preview-ids.ts'
import { selectionKey, type OpenMode } from '#ui/work/tasks/selection.ts'

export interface Landing {
  /** Without one, the session gets a tab of its own. */
  previewId?: string
  sessionId: string
  /** `permanent` without one. */
  mode?: OpenMode
  /** The draft's start from which the session came. */
  attempt?: AbortSignal
}

interface LandingPlace {
  taskId: string
  tabs: TaskTabs
  tabsEnabled: boolean
  sessions: readonly SessionRecord[] | undefined
}

/** The tabs of a task that no page shows now. */
function storedTabs({ taskId, tabsEnabled }: LandingPlace): TaskTabs {
  const store = createLayoutStore(taskId)
  return tabsEnabled ? createPaneTabs(store, true) : createSlotTabs(store, slotOfSelection)
}

/** Holds landings back until the page knows their sessions: a tab without one would go at once. */
function createLandings(place: Readonly<RefObject<LandingPlace>>) {
  let waiting: readonly Landing[] = []
  let isLeft = false
  function landKnown() {
    const { taskId, tabs, sessions } = place.current
    const isReady = ({ sessionId }: Landing) => isLeft || sessions?.some(({ id }) => id === sessionId) === true
    const ready = waiting.filter(isReady)
    waiting = waiting.filter((landing) => !ready.includes(landing))
    const target = isLeft && ready.length > 0 ? storedTabs(place.current) : tabs
    for (const landing of ready) landSession(taskId, target, landing)
  }
  return {
    add(landing: Landing) {
      waiting = [...waiting, landing]
      landKnown()
    },
    landKnown,
    setLeft(left: boolean) {
      isLeft = left
      landKnown()
    },
  }
}

/** The landings of the tasks that are on screen. */
const shown = new Map<string, ReturnType<typeof createLandings>>()

/**
 * Puts sessions into the place of the previews that have become them, each as soon as the page knows the session. One that
 * comes after the page was left is found there by whoever returns, and no draft of it.
 */
export function useLandings(place: LandingPlace): (landing: Landing) => void {
  const { taskId, sessions } = place
  const latest = useLatest(place)
  const [landings] = useState(() => createLandings(latest))
  useEffect(() => landings.landKnown(), [landings, sessions])
  useEffect(() => {
    shown.set(taskId, landings)
    landings.setLeft(false)
    return () => {
      shown.delete(taskId)
      landings.setLeft(true)
    }
  }, [landings, taskId])
  // The task may be on screen again, in another page than the one that began the session.
  return useCallback((landing) => (shown.get(taskId) ?? landings).add(landing), [landings, taskId])
}

function landSession(taskId: string, tabs: TaskTabs, { previewId, sessionId, mode, attempt }: Landing): void {
  const target = parsePreviewId(previewId ?? '')
  const draft = target?.kind === 'draft' ? { taskId, draftId: target.draftId ?? '' } : undefined
  if (attempt) {
    // The draft was discarded, or has been started anew meanwhile.
    if (!draft || !draftStarts.isStarting(draft, attempt)) return
    draftStarts.end(draft, attempt)
  }
  const previewKey = previewId === undefined ? null : selectionKey({ kind: 'session-preview', previewId })
  const session = { kind: 'session', sessionId } as const
  if (!attempt || tabs.activeKey() === previewKey) rememberedTaskSession.set(taskId, sessionId)
  if (previewKey !== null && tabs.isOpen(previewKey)) tabs.replace(previewKey, session, !attempt)
  else if (!attempt) tabs.open(session, mode ?? 'permanent')
  if (draft && !taskDrafts.keepUnsent(draft, sessionId)) taskDrafts.remove(draft)
}
