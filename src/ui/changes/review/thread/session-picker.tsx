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
  candidates: readonly SessionCandidate[]
  chosenId: string | undefined
  onChoose: (session: SessionCandidate) => void
  /** The button that opens it. */
  children: ReactElement
}

/** Which session of the task gets comments. */
export function SessionPicker({ candidates, chosenId, onChoose, children }: SessionPickerProps) {
  const t = useTranslation()
  const describe = ({ mode, worktreeId, worktreePath, live }: SessionCandidate) =>
    [
      t(mode === 'terminal' ? 'changesOverlay.sessionKindTerminal' : 'changesOverlay.sessionKindChat'),
      worktreeId === '' ? t('changesOverlay.sessionInTaskFolder') : baseName(worktreePath),
      ...(live ? [] : [t('changesOverlay.sessionCommentsWait')]),
    ].join(' · ')
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>{children}</DropdownMenuTrigger>
      <DropdownMenuContent align="start" className={styles.sessions}>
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
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
