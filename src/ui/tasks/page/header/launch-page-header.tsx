/*
 * Draws a task page's header while there is only a launch with a name and a phase. The phase goes
 * from the launch straight to the pill, which turns it into a colour, a dot and a text. The menu
 * button is always disabled here and keeps its label.
 */
import { Ellipsis } from 'lucide-react'
import { PageHeader, PageHeaderIcon, PageTitle } from '#ui/components/inputs/page-header.tsx'
import { Badge, StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { PendingLaunch, PendingLaunchPhase } from '#ui/tasks/launch/pending-launch.ts'
import styles from './launch-page-header.module.css'

/** Whether a task is still being made, or could not be. */
export function PendingLaunchPill({ phase }: { phase: PendingLaunchPhase }) {
  const t = useTranslation()
  // Only the kind 'failed' counts as a failure. Any other kind gets the info colour, the pulsing
  // dot and the preparing text, so a newly added phase reads as preparing until it is told apart
  // here.
  const isFailed = phase.kind === 'failed'
  return (
    <Badge variant={isFailed ? 'danger' : 'info'}>
      <StatusDot aria-hidden size="sm" pulse={!isFailed} />
      {t(`taskComposer.pendingLaunch.${isFailed ? 'pillFailed' : 'pillPreparing'}`)}
    </Badge>
  )
}

interface LaunchPageHeaderProps {
  launch: Pick<PendingLaunch, 'taskName' | 'phase'>
  onBack: () => void
}

/** The header of a task's page before there is a task. */
export function LaunchPageHeader({ launch: { taskName, phase }, onBack }: LaunchPageHeaderProps) {
  const t = useTranslation()
  return (
    <PageHeader divider={false} className={styles.header}>
      <PageHeaderIcon label={t('taskDetail.back')} onClick={onBack} />
      <PageTitle className={styles.title}>{taskName}</PageTitle>
      <PendingLaunchPill phase={phase} />
      <Button variant="ghost" size="sm" iconOnly disabled aria-label={t('task.actions.menu')} className={styles.menu}>
        <Ellipsis aria-hidden />
      </Button>
    </PageHeader>
  )
}
