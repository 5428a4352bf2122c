import { useEffect, useState, type RefObject } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { useLatest } from '#ui/session/composer/use-latest.ts'
import { draftStarts } from '#ui/tasks/composer/session-draft/draft-starts.ts'
import { rememberedTaskSession } from '../layout/remembered-session.ts'
import type { TaskTabs } from '../layout/task-tabs.ts'
import { parsePreviewId } from '../preview-ids.ts'
import { selectionKey, type OpenMode } from '../selection.ts'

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
  sessions: readonly SessionRecord[] | undefined
}

/** Holds landings back until the page knows their sessions: a tab without one would go at once. */
function createLandings(place: Readonly<RefObject<LandingPlace>>) {
  let waiting: readonly Landing[] = []
  function landAll(isReady: (landing: Landing) => boolean) {
    const ready = waiting.filter(isReady)
    waiting = waiting.filter((landing) => !ready.includes(landing))
    const { taskId, tabs } = place.current
    for (const landing of ready) landSession(taskId, tabs, landing)
  }
  const landKnown = () =>
    landAll(({ sessionId }) => place.current.sessions?.some(({ id }) => id === sessionId) ?? false)
  return {
    add: (landing: Landing) => {
      waiting = [...waiting, landing]
      landKnown()
    },
    landKnown,
    landAll: () => landAll(() => true),
  }
}

/** Puts sessions into the place of the previews that have become them, each as soon as the page knows the session. */
export function useLandings(place: LandingPlace): (landing: Landing) => void {
  const latest = useLatest(place)
  const [landings] = useState(() => createLandings(latest))
  const { sessions } = place
  useEffect(() => landings.landKnown(), [landings, sessions])
  // Whoever has left the page finds the session there, and no draft of it.
  useEffect(() => () => landings.landAll(), [landings])
  return landings.add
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
  if (draft) taskDrafts.remove(draft)
}
