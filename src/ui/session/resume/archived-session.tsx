import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'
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
  label: archived.label,
  state: 'terminated',
  createdAt: archived.lastActiveAt,
  lastActiveAt: archived.lastActiveAt,
  archived: true,
  resumeSourceSelectionAvailable: false,
  otherResumeCopyAvailable: false,
})

/** An agent that ran in a terminal has left no screen to show. */
export const ArchivedTerminalSession = ({ session }: { session: SessionRecord }) => (
  <SessionViewFrame
    foot={
      <ComposerArea>
        <ArchivedSessionCard session={session} />
      </ComposerArea>
    }
  >
    <ReadOnlyState kind="terminal" />
  </SessionViewFrame>
)
