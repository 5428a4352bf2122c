/*
 * Shows the links of a task in a preview pane and brings one of them into view on request. The
 * list itself is drawn by `TaskLinksView`; the pane only passes on which link is wanted, through
 * `requestLinkReveal`, keyed by the task.
 */
import { Link } from 'lucide-react'
import { useEffect } from 'react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { DetailTitle } from '#ui/tasks/resources/detail/detail-title.tsx'
import { requestLinkReveal } from '#ui/tasks/resources/links/link-reveals.ts'
import { TaskLinksView } from '#ui/tasks/resources/links/task-links-view.tsx'
import { paneTitleParts, PreviewPaneRegion } from '../pane-controls.tsx'
import styles from '../panes.module.css'
import type { PaneProps } from './resource-pane.tsx'

interface LinksPaneProps extends PaneProps {
  resources: readonly TaskResourceRecord[]
  /** The link that the person is led to. */
  focusId: string | undefined
  /** Grows each time that they are led there again. */
  revealRequest: number
}

/** All links of a task. */
export function LinksPane({ taskId, id, titleId, control, resources, focusId, revealRequest }: LinksPaneProps) {
  const t = useTranslation()
  // `revealRequest` isn't read in the effect, but it must stay in the dependencies. If the person
  // is led to the same link twice, `focusId` is unchanged and only the number differs, say 1 and
  // then 2; without it the second request would do nothing. An undefined `focusId` asks for no
  // reveal.
  useEffect(() => {
    if (focusId !== undefined) requestLinkReveal(taskId, focusId)
  }, [taskId, focusId, revealRequest])
  return (
    <PreviewPaneRegion id={id} labelledBy={titleId} control={control}>
      <header className={styles.header}>
        <DetailTitle
          title={t('taskPreview.links')}
          titleRow={{ titleId, glyph: <Link aria-hidden size={14} />, ...paneTitleParts(control) }}
        />
      </header>
      <div className={styles.body}>
        <TaskLinksView taskId={taskId} resources={resources} />
      </div>
    </PreviewPaneRegion>
  )
}
