/*
 * Shows the archived sessions of a task in a dialog with a search field, newest first. Each row
 * opens its session when chosen and has an action that restores it; both go to the caller by
 * session id. The time by which the rows are sorted is also the one whose age they show.
 */
import { ArchiveRestore } from 'lucide-react'
import { useRef, type RefObject } from 'react'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import { baseName } from '#common/text/base-name.ts'
import { ListDialog } from '#ui/components/primitives/dialog/list-dialog.tsx'
import { CommandInput, CommandItems, CommandList } from '#ui/components/surfaces/command-list.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { messageAgeText } from '#ui/work/time/time.ts'
import { SwitcherRow } from '#ui/session/workspace/switcher/switcher-row.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'

interface ArchivedSessionsDialogProps {
  sessions: readonly ArchivedSession[]
  /**
   * Passed on to the dialog as its `rowRef`.
   */
  opener: RefObject<HTMLElement | null>
  onOpen: (sessionId: string) => void
  onRestore: (sessionId: string) => void
  onClose: () => void
}

/** The sessions that were put away, to be read or brought back. */
export function ArchivedSessionsDialog({ sessions, opener, onOpen, onRestore, onClose }: ArchivedSessionsDialogProps) {
  const t = useTranslation()
  const now = useNow()
  // Shared by the dialog and the search field, so the dialog has hold of the input that is drawn
  // inside of it.
  const input = useRef<HTMLInputElement>(null)
  const title = t('taskDetail.rail.archivedSessions', { count: sessions.length })
  // `toSorted` makes a copy, as the list belongs to the caller. Comparing `other` with `one` turns
  // the order around, and it relies on times written so that their text sorts by date.
  const newestFirst = sessions.toSorted((one, other) => putAwayAt(other).localeCompare(putAwayAt(one)))
  return (
    <ListDialog open heading={title} rowRef={opener} inputRef={input} onClose={onClose}>
      <CommandList>
        <CommandInput ref={input} placeholder={t('taskDetail.rail.findArchived')} />
        <CommandItems aria-label={title}>
          {newestFirst.map((session) => (
            <SwitcherRow
              key={session.sessionId}
              row={{
                id: session.sessionId,
                label: session.label,
                detail: [baseName(session.worktreePath), messageAgeText(t, putAwayAt(session), now)]
                  .filter(Boolean)
                  .join(' · '),
                action: {
                  label: t('taskDetail.archivedTask.restore'),
                  icon: <ArchiveRestore aria-hidden />,
                  // Restoring doesn't call `onClose`, unlike choosing the row, so from here the
                  // dialog stays open for the next one.
                  onSelect: () => onRestore(session.sessionId),
                },
              }}
              onSelect={(sessionId) => {
                // The caller hears of the session before the dialog is told to close.
                onOpen(sessionId)
                onClose()
              }}
            />
          ))}
        </CommandItems>
      </CommandList>
    </ListDialog>
  )
}

/**
 * A session without an archiving time is placed by when it was last active.
 */
const putAwayAt = ({ archivedAt, lastActiveAt }: ArchivedSession) => archivedAt ?? lastActiveAt
