import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { useSessionAgentControls } from '#ui/session/composer/agent/use-session-agent-controls.tsx'
import { ComposerArea } from '#ui/session/composer/composer-area.tsx'
import { SessionViewFrame } from '#ui/session/view/session-view-frame.tsx'
import { ReadOnlyState } from './read-only-state.tsx'
import { ArchivedSessionCard } from './resume-card.tsx'

/** An archived session as the views know sessions. */
export const recordOfArchived = (archived: ArchivedSession, adapterName: string): SessionRecord => ({
  id: archived.sessionId,
  adapterId: archived.adapterId,
  adapterName,
  strategy: archived.strategy,
  accountId: archived.accountId,
  ...(archived.taskId !== null && { taskId: archived.taskId }),
  repoId: '',
  worktreeId: '',
  worktreePath: archived.worktreePath,
  ...(archived.overrides && { overrides: archived.overrides }),
  label: archived.label,
  state: 'terminated',
  createdAt: archived.lastActiveAt,
  lastActiveAt: archived.lastActiveAt,
  archived: true,
  resumeSourceSelectionAvailable: false,
  otherResumeCopyAvailable: false,
})

/** An agent that ran in a terminal has left no screen to show. */
export function ArchivedTerminalSession({ session }: { session: SessionRecord }) {
  const controls = useSessionAgentControls(session, { accountPicks: false, strategySwitch: false })
  return (
    <SessionViewFrame
      foot={
        <ComposerArea confirm={controls.continueAsDialog}>
          <ArchivedSessionCard session={session} controls={controls} />
        </ComposerArea>
      }
    >
      <ReadOnlyState kind="terminal" />
    </SessionViewFrame>
  )
}
