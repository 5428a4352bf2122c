/*
 * Lists sessions in a dropdown and marks the chosen one. `SessionPicker` puts the list behind the
 * button it is given, while `SessionItems` is the bare list and needs a menu around it. Neither
 * keeps the choice: it goes out through `onChoose`, and the mark moves only when the caller passes
 * another `chosenId`.
 */
import type { ReactElement } from 'react'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { PickerItemText } from '#ui/components/menus/picker.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AgentMark } from '#ui/shell/marks/agent-mark.tsx'
import { baseName } from '#common/text/base-name.ts'
import type { SessionCandidate } from '../comments/comment-status.ts'
import styles from './thread.module.css'

interface SessionPickerProps {
  /**
   * Listed in the order given; the ids serve as keys and values, so they have to be unique.
   */
  candidates: readonly SessionCandidate[]
  chosenId: string | undefined
  onChoose: (session: SessionCandidate) => void
  /** The button that opens it. */
  children: ReactElement
}

/** Which session of the task gets comments. */
export const SessionPicker = ({ children, ...props }: SessionPickerProps) => (
  <DropdownMenu>
    <DropdownMenuTrigger asChild>{children}</DropdownMenuTrigger>
    <DropdownMenuContent align="start" className={styles.sessions}>
      <SessionItems {...props} />
    </DropdownMenuContent>
  </DropdownMenu>
)

export function SessionItems({ candidates, chosenId, onChoose }: Omit<SessionPickerProps, 'children'>) {
  const t = useTranslation()
  // Joins the kind, the place and, for a session that isn't live, a note that comments wait. A
  // chat that isn't live in the worktree `/work/fix-a` gets three parts, with `fix-a` in the
  // middle; a live one gets two.
  const describe = ({ mode, worktreeId, worktreePath, live }: SessionCandidate) =>
    [
      t(mode === 'terminal' ? 'changesOverlay.sessionKindTerminal' : 'changesOverlay.sessionKindChat'),
      worktreeId === '' ? t('changesOverlay.sessionInTaskFolder') : baseName(worktreePath),
      ...(live ? [] : [t('changesOverlay.sessionCommentsWait')]),
    ].join(' · ')
  // A string is passed even when nothing is chosen, so the group is always told its value.
  return (
    <DropdownMenuRadioGroup aria-label={t('changesOverlay.chooseSession')} value={chosenId ?? ''}>
      {candidates.map((session) => (
        <DropdownMenuRadioItem
          key={session.id}
          value={session.id}
          textValue={session.label}
          indicatorSide="right"
          onSelect={() => onChoose(session)}
        >
          <AgentMark adapterId={session.adapterId} size={14} />
          <PickerItemText name={session.label} description={describe(session)} />
        </DropdownMenuRadioItem>
      ))}
    </DropdownMenuRadioGroup>
  )
}
