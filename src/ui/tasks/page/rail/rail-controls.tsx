/*
 * Decides which of a task's sessions deserves notice and draws the button that shows or hides the
 * rail. `mostPressing` ranks sessions by their display phase. The button is handed such a session
 * as `tally` and puts it in its label and dot, but only while the rail is out of sight. Its
 * pointer handlers come from `peek`, so hovering is handled by the owner.
 */
import { PanelLeft } from 'lucide-react'
import { use } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { ToolbarIconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { KeptViewContext } from '#ui/foundation/kept-view.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { displayPhase, type DisplayPhase } from '#ui/session/view/status/session-facts.ts'
import { agentStateLabel } from '#ui/session/view/status/state-label.ts'
import { SessionStatusDot } from './session-status-dot.tsx'
import { railId, railToggleId, type RailPeek } from './use-rail-visibility.ts'
import styles from './rail.module.css'

/** The most pressing first; a resting session has nothing to tell from afar. */
const toldPhases: readonly DisplayPhase[] = ['waiting', 'errored', 'unread', 'running', 'spawning', 'background']

/**
 * A lower index in `toldPhases` wins: of a running session (3) and an unread one (2), the unread
 * one is returned. Equal ranks keep the order of the list, and an empty list gives undefined.
 */
export function mostPressing(sessions: readonly SessionRecord[]): SessionRecord | undefined {
  const rankOf = (session: SessionRecord) => toldPhases.indexOf(displayPhase(session))
  // Phases not listed rank -1 and have to go before the sort, or they would come out first.
  return sessions.filter((session) => rankOf(session) >= 0).toSorted((one, other) => rankOf(one) - rankOf(other))[0]
}

interface RailToggleButtonProps {
  collapsed: boolean
  peek: RailPeek
  onToggle: () => void
  /** Whatever of the task has most to say while the rail is away. */
  tally: SessionRecord | undefined
}

export function RailToggleButton({ collapsed, peek: { peeking, handlers }, onToggle, tally }: RailToggleButtonProps) {
  const t = useTranslation()
  const isShown = usePageValue(use(KeptViewContext).isShown)
  // A rail that is open or peeking shows the sessions itself, so the button stays quiet then.
  const told = collapsed && !peeking ? tally : undefined
  // The dot is hidden from assistive technology, so the label has to carry the status in words.
  const label = !collapsed
    ? t('taskDetail.rail.hide')
    : told
      ? t('taskDetail.rail.showWithStatus', { status: agentStateLabel(t, told) })
      : t('taskDetail.rail.show')
  return (
    <span className={styles.toggle} onPointerEnter={handlers.onPointerEnter} onPointerLeave={handlers.onPointerLeave}>
      <ToolbarIconButton
        id={isShown ? railToggleId : undefined}
        icon={PanelLeft}
        label={label}
        shortcut="toggle-side-panel"
        aria-expanded={!collapsed}
        aria-controls={railId}
        onClick={onToggle}
      />
      {told && (
        <span aria-hidden className={styles.toggleDot}>
          <SessionStatusDot session={told} />
        </span>
      )}
    </span>
  )
}
