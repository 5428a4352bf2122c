/*
 * Lists the resources of a task in a preview pane, where they can be removed, restored and opened.
 * One source feeds the list, the pending changes and the writes, so all three speak of the same
 * task. Writes and restored notes report through one announcer, whose live region is drawn at the
 * end of the pane. Worktrees that are shown elsewhere are filtered out of the list, and `children`
 * takes the place above it.
 */
import { Layers } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useResourceActionSource } from '#ui/providers/add-dialog/resource-actions.ts'
import { useLiveAnnouncer } from '#ui/providers/add-dialog/use-live-announcer.tsx'
import { usePendingResourceChanges } from '#ui/providers/add-dialog/use-pending-resource-changes.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import { useRemovalPlanFor } from '#ui/providers/previews/removal-plan.ts'
import { DeletedNotes } from '#ui/tasks/dialogs/list/deleted-notes.tsx'
import { ResourceList } from '#ui/tasks/dialogs/list/resource-list.tsx'
import { useSessionsInFolders } from '#ui/tasks/dialogs/list/sessions-in-folders.ts'
import { useResourceWrites } from '#ui/tasks/dialogs/list/use-resource-writes.tsx'
import { useResourceWriteAnnouncer } from '#ui/tasks/dialogs/list/write-announcer.ts'
import { DetailTitle } from '#ui/tasks/resources/detail/detail-title.tsx'
import { paneTitleParts, PreviewPaneRegion } from '../pane-controls.tsx'
import styles from '../panes.module.css'
import { isShownWorktree } from '../worktrees/task-worktree-list.tsx'
import { RefreshLinksButton } from '../worktrees/refresh-links-button.tsx'
import type { PaneProps } from './resource-pane.tsx'

interface ResourcesListPaneProps extends PaneProps {
  title: string
  onAddResource: () => void
  onOpen: (resource: TaskResourceRecord) => void
  /** Above the list. */
  children?: ReactNode
}

/**
 * It stands outside the component so that `RefreshLinksButton` gets the same object on each
 * render.
 */
const withWorktrees = { worktrees: true }

/** Everything that a task holds, but for the worktrees, which stand above the list. What is removed can be undone for a while. */
export function ResourcesListPane(props: ResourcesListPaneProps) {
  const { taskId, id, titleId, title, control, onAddResource, onOpen, children } = props
  const { leading, trailing } = paneTitleParts(control)
  const t = useTranslation()
  const { data: providers } = useProvidersQuery()
  // While the providers are loading the list is undefined, and the comparison with true turns that
  // into false. The refresh button thus appears only when at least one provider is known to be
  // connected.
  const asksHosts = providers?.some(({ connected }) => connected) === true
  // The next hooks build on each other: the source comes first, the pending changes are made from
  // it, and `useResourceWrites` takes both. `changes` must be the same object for the writes and
  // for the list, or a removal that is still pending wouldn't show in the rows.
  const source = useResourceActionSource({ mode: 'task', taskId })
  const changes = usePendingResourceChanges(source)
  // `announce` has an effect only for what is drawn in `region`, so the region must stay in the
  // pane's output. It stands outside the scrolling body, beside the dialog.
  const { announce, region } = useLiveAnnouncer()
  const announcer = useResourceWriteAnnouncer(announce)
  const planLink = useRemovalPlanFor(taskId, true)
  const sessionsInFolders = useSessionsInFolders(taskId)
  // Removing needs more than the resource itself: the plan for a link and the sessions that run in
  // a folder are handed in, so that the writes can take them into account. `writes.dialog` has to
  // be rendered below for any question that they ask.
  const writes = useResourceWrites({ source, changes, announcer, announce, planLink, sessionsInFolders })
  // The current row is held here and not in the list, because `DeletedNotes` sets it too: a note
  // that is restored becomes the current row. It is undefined until a row is chosen.
  const [current, setCurrent] = useState<string>()
  return (
    <PreviewPaneRegion id={id} labelledBy={titleId} control={control}>
      <header className={styles.header}>
        <DetailTitle
          title={title}
          titleRow={{
            titleId,
            glyph: <Layers aria-hidden size={14} />,
            kindAction: (
              <>
                <Button variant="ghost" size="xs" onClick={onAddResource}>
                  {t('taskDetail.header.manageResources')}
                </Button>
                {asksHosts && <RefreshLinksButton taskId={taskId} scope={withWorktrees} />}
              </>
            ),
            leading,
            trailing,
          }}
        />
      </header>
      <div className={styles.body}>
        {children}
        <ResourceList
          label={t('taskPreview.resources')}
          emptyText={t('taskPreview.noResources')}
          resources={source.resources.filter((resource) => !isShownWorktree(resource))}
          source={source}
          changes={changes}
          writes={writes}
          announcer={announcer}
          current={current}
          onCurrentChange={setCurrent}
          openerOf={(resource) => () => onOpen(resource)}
        />
        <DeletedNotes taskId={taskId} announcer={announcer} onRestored={setCurrent} />
      </div>
      {region}
      {writes.dialog}
    </PreviewPaneRegion>
  )
}
