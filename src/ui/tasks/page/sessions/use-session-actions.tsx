/*
 * Gathers what the page can do with sessions: direct calls, the menus for open and archived
 * sessions, and the dialogs behind them. The menu entries lead back to the same archive, restore
 * and dialog requests that are handed out, so a session is treated alike wherever the action
 * starts. The caller has to render `dialogs`, because the delete, rename and other requests of the
 * menus are answered there. Archiving and restoring share `keepShown`, which yields the function
 * that shows a session again after it is back.
 */
import type { ReactNode } from 'react'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useOutsideLink } from '#ui/foundation/links/use-outside-link.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useContinueAsRequest } from '#ui/session/view/accounts/continue-as-request.tsx'
import { useAccountRowsOf } from '#ui/work/agents/use-account-data.ts'
import {
  mayEndWork,
  useArchiveSession,
  useRestoreArchivedSession,
  useStopSession,
} from '#ui/session/view/actions/lifecycle.ts'
import { useExternalSessionMenu } from '#ui/tasks/dialogs/external/use-external-session-menu.tsx'
import { SessionDialogs, useSessionDialogs } from '#ui/tasks/dialogs/sessions/session-dialogs.tsx'
import type { MenuSection } from '#ui/work/menus/menu-section.ts'
import { archivedSessionSections } from '#ui/work/menus/sections/archived-session-sections.ts'
import { sessionMenuSections } from './session-menu.ts'

export interface SessionActions {
  archive: (session: SessionRecord) => Promise<void>
  rename: (session: SessionRecord) => void
  /** `showAgain` runs once the session is back. Without it, the session is shown where it is shown now. */
  restore: (sessionId: string, showAgain?: () => void) => Promise<void>
  menuOf: (session: SessionRecord) => MenuSection[]
  archivedMenuOf: (session: Pick<ArchivedSession, 'sessionId' | 'label' | 'worktreePath'>) => MenuSection[]
  dialogs: ReactNode
}

/** Asked before a session is archived or restored: how to show it again where it is shown now. */
type KeepShown = (sessionId: string) => () => void

/** What the page does with the task's sessions. */
export function useSessionActions(
  onNewFromSource: (session: SessionRecord) => void,
  keepShown: KeepShown,
): SessionActions {
  const t = useTranslation()
  const linkTo = useOutsideLink()
  const dialogs = useSessionDialogs()
  const externalMenu = useExternalSessionMenu()
  const accountRowsOf = useAccountRowsOf()
  const continueAs = useContinueAsRequest()
  const { mutate: stop } = useStopSession()
  // Archiving and restoring go on after the call has ended, so they take the variant that answers
  // with a promise. Stopping has no next step and uses plain `mutate`.
  const { mutateAsync: archiveSession } = useArchiveSession()
  const { mutateAsync: restoreSession } = useRestoreArchivedSession()
  // A failure has its own notice.
  const restore = (sessionId: string, showAgain = keepShown(sessionId)) =>
    restoreSession({ sessionId }).then(showAgain, () => {})

  // The promise also fulfils when `mayEndWork` answers no or the archiving call fails, so a caller
  // can't tell from it whether the session was put away.
  async function archive(session: SessionRecord) {
    if (!(await mayEndWork(session))) return
    const { id: sessionId } = session
    // Asked before the session is archived, while it still stands where it is shown. The undo
    // passes this very function to `restore`, which would otherwise ask again at a time when that
    // place is already gone.
    const showAgain = keepShown(sessionId)
    // The notice has the same id as the one in `useArchivedWhileWriting`. The two forms must stay
    // equal, or one archived session could have two notices.
    const offerUndo = () =>
      toast.info({
        id: `session-archived:${sessionId}`,
        title: t('session.archived'),
        actions: [{ label: t('common.undo'), onClick: () => restore(sessionId, showAgain) }],
      })
    // A failure has its own notice.
    await archiveSession({ sessionId }).then(offerUndo, () => {})
  }
  return {
    archive,
    rename: dialogs.requestRename,
    restore,
    menuOf(session) {
      const sections = sessionMenuSections(t, session, {
        onRename: dialogs.requestRename,
        onCopyConversation: dialogs.requestCopy,
        onNewFromSource,
        onContinueAs: accountRowsOf(session) ? (row) => continueAs.request(session, row) : undefined,
        onStop: ({ id }) => stop({ sessionId: id }),
        onArchive: archive,
        // The dialog takes the worktree path as `cwd`. An archived session is passed on in the
        // same shape below, so both go through one dialog.
        onDelete: ({ id, label, worktreePath: cwd }) => dialogs.requestDelete({ id, label, cwd }),
        linkTo: ({ id }) => linkTo('session', id),
      })
      // An external session gets the sections of its own menu first, then what is left of the
      // common ones.
      return session.external ? [...externalMenu.menuOf(session), ...sections] : sections
    },
    archivedMenuOf: ({ sessionId: id, label, worktreePath: cwd }) =>
      archivedSessionSections(t, {
        // No `showAgain` is passed, so `keepShown` is asked at the click and not when the menu is
        // built.
        onRestore: () => void restore(id),
        path: cwd,
        link: linkTo('session', id),
        onRemove: () => dialogs.requestDelete({ id, label, cwd }),
      }),
    dialogs: (
      <>
        <SessionDialogs dialogs={dialogs} />
        {externalMenu.dialog}
        {continueAs.dialog}
      </>
    ),
  }
}
