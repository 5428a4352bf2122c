import { useState } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { lastActivityAt } from '#ui/session/view/status/session-facts.ts'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import { findShownResource } from '#ui/tasks/panes/preview-pane-title.ts'
import type { PreviewTarget } from '#ui/tasks/panes/preview-panes.ts'

interface WorktreeEntry {
  id: string
  worktreeId: string
  isActive: boolean
}

interface ShownWorktreeFacts {
  /** The entry that the person looks at; null where they look at none of them. */
  explicitId: string | null | undefined
  /** The one that they chose last. */
  lastChoiceId: string | undefined
  entries: readonly WorktreeEntry[]
  /** How lately each worktree was used: the higher the later. */
  recency: ReadonlyMap<string, number>
}

/** Picks the worktree of a task that its panel means, by the id of the entry. */
export function pickShownWorktree({ explicitId, lastChoiceId, entries, recency }: ShownWorktreeFacts): string | null {
  if (explicitId !== undefined) return explicitId
  if (entries.some(({ id }) => id === lastChoiceId)) return lastChoiceId!
  const active = entries.filter(({ isActive }) => isActive)
  const stampOf = ({ worktreeId }: WorktreeEntry) => recency.get(worktreeId) ?? -Infinity
  const newestFirst = (active.length > 0 ? active : entries).toSorted((one, other) =>
    // Two that nobody has used differ by no number.
    stampOf(one) === stampOf(other) ? 0 : stampOf(other) - stampOf(one),
  )
  return newestFirst[0]?.id ?? null
}

interface ShownWorktreeOptions {
  taskId: string
  sessions: readonly SessionRecord[]
  shownSession: SessionRecord | undefined
  target: PreviewTarget | null
}

/** The worktree in the pane beside the session, else the one in which the session works. */
export function useShownWorktree(options: ShownWorktreeOptions): WorktreeResource | undefined {
  const { taskId, sessions, shownSession, target } = options
  const { data: resources = [] } = useTaskResources(taskId)
  const [lastChoiceId, setLastChoice] = useState<string>()
  const worktrees = resources.filter((resource) => resource.kind === 'worktree')
  const inPane = target && findShownResource(target, worktrees)?.id
  if (inPane && inPane !== lastChoiceId) setLastChoice(inPane)

  const ofSession = worktrees.find(({ worktreeId }) => worktreeId === shownSession?.worktreeId)?.id
  const recency = new Map<string, number>()
  for (const session of sessions) {
    recency.set(session.worktreeId, Math.max(recency.get(session.worktreeId) ?? 0, lastActivityAt(session)))
  }
  const shownId = pickShownWorktree({
    explicitId: inPane ?? ofSession,
    lastChoiceId,
    entries: worktrees.map(({ id, worktreeId, goneAt }) => ({ id, worktreeId, isActive: goneAt === null })),
    recency,
  })
  return worktrees.find(({ id }) => id === shownId)
}
