/*
 * Lets views built for live sessions show an archived one. `recordOfArchived` fills a terminated,
 * archived record: it leaves out a null task and absent overrides, and uses the time of last
 * activity as the creation time too. `ArchivedTerminalSession` takes such a record and draws an
 * explanation where the terminal was, with the card that resumes the session at the foot.
 */
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { useSessionAgentControls } from '#ui/session/composer/agent/use-session-agent-controls.tsx'
import { ComposerArea } from '#ui/session/composer/composer-area.tsx'
import { SessionViewFrame } from '#ui/session/view/session-view-frame.tsx'
import { ReadOnlyState } from './read-only-state.tsx'
import { ArchivedSessionCard } from './resume-card.tsx'

/** Makes a session record of an archived session, for views that expect one. */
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

/** Replaces the terminal of an archived session, which has no output any more. */
export function ArchivedTerminalSession({ session }: { session: SessionRecord }) {
  // Called once here, because the confirmation dialog of the composer area and the controls on the
  // card must come from the same state.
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
