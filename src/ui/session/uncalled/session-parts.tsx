import type { ReactNode } from 'react'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { baseName } from '#common/text/base-name.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useAccountRows, type AccountRow } from '#ui/work/agents/use-account-data.ts'
import type { ResourceRowModel } from '#ui/work/menus/resource-row-model.ts'
import { useAgentSessions } from '../data/roster.ts'
import cardStyles from '../resume/resume-card.module.css'
import { sessionStatusDot } from '../status/status-dot.ts'
import statusStyles from '../status/status.module.css'
import { useContinueAsRequest } from '../view/accounts/continue-as-request.tsx'
import { agentStateLabel } from '../view/status/state-label.ts'

/** For pages that show sessions as cards, panes or rows. */

export interface CardSectionProps {
  /** The section's name for screen readers. */
  label: string
  /** The section contains something that the agent hasn't received. */
  notSent?: boolean
  icon: IconComponent
  title: ReactNode
  titleShrinks?: boolean
  status?: ReactNode
  actions?: ReactNode
  children?: ReactNode
}

/** A section of a session's card, with a header. */
export const CardSection = ({
  label,
  notSent = false,
  icon: Icon,
  title,
  titleShrinks = false,
  status,
  actions,
  children,
}: CardSectionProps) => (
  <section aria-label={label} className={mergeClassNames(cardStyles.section, notSent && cardStyles.notSent)}>
    <header>
      <Icon aria-hidden className={iconClass()} />
      <span className={mergeClassNames(cardStyles.title, titleShrinks && cardStyles.shrinks)}>{title}</span>
      <span role="status">{status}</span>
      {actions && <div className={cardStyles.actions}>{actions}</div>}
    </header>
    {children}
  </section>
)

interface CollapsedSessionBarProps {
  session: SessionRecord
  onExpand: () => void
}

/** Replaces a session's view while its pane is folded up. */
export function CollapsedSessionBar({ session, onExpand }: CollapsedSessionBarProps) {
  const t = useTranslation()
  const now = useNow()
  const { tone, pulse } = sessionStatusDot(session)
  return (
    <div className={statusStyles.bar}>
      <StatusDot aria-hidden size="sm" pulse={pulse} tone={tone} />
      <span className={statusStyles.line}>{agentStateLabel(t, session, now)}</span>
      <Button size="sm" variant="secondary" onClick={onExpand}>
        {t('chat.collapsed.reply')}
      </Button>
    </div>
  )
}

/** The tooltip of an archived session. */
export const archivedSessionTip = (
  { label, worktreePath }: Pick<ArchivedSession, 'label' | 'worktreePath'>,
  { agentName, livedInTaskFolder }: { agentName: string; livedInTaskFolder: boolean },
  t: Translator,
): NonNullable<ResourceRowModel['tip']> => ({
  title: label,
  rows: [
    { label: t('taskDetail.tip.agent'), value: agentName },
    { label: t('taskDetail.tip.status'), value: t('taskDetail.tip.archived') },
    livedInTaskFolder
      ? { label: t('taskDetail.tip.home'), value: t('taskDetail.session.taskFolderSub') }
      : { label: t('taskDetail.tip.worktree'), value: baseName(worktreePath) },
    { label: t('taskDetail.tip.path'), value: worktreePath },
  ],
})

/** The entries of a session's menu that continue it with another account, and the question that may come first. */
export function useContinueAsMenu({ session }: { session: SessionRecord }) {
  const rows = useAccountRows(session)
  const { dialog, request } = useContinueAsRequest()
  return {
    menu: {
      continueAsAvailable: rows !== null,
      onContinueSessionAs(sessionId: string, row: AccountRow) {
        if (sessionId === session.id) request(session, row)
      },
    },
    dialog,
  }
}

/** Whether the list of sessions has this one, as far as the page has read it. */
export const useHasAgentSession = (sessionId: string): boolean =>
  useAgentSessions((sessions) => sessions.some(({ id }) => id === sessionId), { enabled: false }).data ?? false
