import { useState } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { lastActivityAt } from '#ui/session/view/status/session-facts.ts'
import { mostPressing } from '#ui/tasks/page/rail/rail-controls.tsx'
import { useChosenPanelSession } from '../page/panel-sessions.ts'

/** Archived ones only where there is nothing else. */
function listShown(sessions: readonly SessionRecord[]): readonly SessionRecord[] {
  const live = sessions.filter(({ archived }) => !archived)
  return live.length > 0 ? live : sessions
}

export interface PreviewSessionChoice {
  sessions: readonly SessionRecord[]
  shown: SessionRecord | undefined
}

/**
 * The session of a task that stands beside the list: the one that the person has chosen, or the one that wanted them
 * most when the task was opened. Another one's news doesn't push it away.
 */
export function usePreviewSessionChoice(taskId: string, all: readonly SessionRecord[]): PreviewSessionChoice {
  const sessions = listShown(all)
  const chosenId = useChosenPanelSession(taskId)
  const [latchedId, latch] = useState<string>()
  const find = (id: string | undefined) => all.find((session) => session.id === id)
  const latched = sessions.find(({ id }) => id === latchedId)
  const first =
    latched ??
    mostPressing(sessions) ??
    sessions.toSorted((one, other) => lastActivityAt(other) - lastActivityAt(one)).at(0)
  if (first?.id !== latchedId) latch(first?.id)
  return { sessions, shown: find(chosenId) ?? first }
}
