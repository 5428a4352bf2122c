/*
 * Shows a list of kinds beside a panel for each, and holds back what is picked in the panels until
 * it is applied. The panels share one source, one set of pending changes and one writer, and
 * register their picks through a context. The sums of those picks decide which buttons the footer
 * has and whether leaving needs a question first. Requests to leave go through requestClose, which
 * either calls close or opens the confirmation; saving or discarding there then calls close with
 * the action that was waiting.
 */
import { useMemo, useState, type KeyboardEvent } from 'react'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { moveFocusByArrow } from '#ui/components/primitives/layers/focusable.ts'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import { PhoneKindsContext } from '#ui/providers/add-dialog/phone-kinds.ts'
import { PickChangesContext, usePickChangeRegistry } from '#ui/providers/add-dialog/pick-changes.tsx'
import { useAddDialogSource, useResourceActionSource } from '#ui/providers/add-dialog/resource-actions.ts'
import { useLiveAnnouncer } from '#ui/providers/add-dialog/use-live-announcer.tsx'
import { usePendingResourceChanges } from '#ui/providers/add-dialog/use-pending-resource-changes.ts'
import { useRemovalPlanFor } from '#ui/providers/previews/removal-plan.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import { RepoNamesContext } from '../list/repo-names.ts'
import { useResourceWrites } from '../list/use-resource-writes.tsx'
import { useSessionsInFolders } from '../list/sessions-in-folders.ts'
import { useResourceWriteAnnouncer } from '../list/write-announcer.ts'
import styles from './add-dialog.module.css'
import { categoryOf, dialogCategories, firstCategory } from './categories.ts'
import { CategoryContent } from './category-content.tsx'
import { resourceCategories, type AddResourceDialogProps, type ResourceCategory } from './dialog-input.ts'
import { UnsavedChangesConfirm } from './unsaved-changes.tsx'

/** Where the person has added something last. */
const lastCategory = createStoredValue('addDialogCategory', (stored) =>
  resourceCategories.find((category) => category === stored),
)

/** Adds places, issues, pull requests, notes, links and files to a task, or to one that is still being written. */
export function AddResourceDialog(props: AddResourceDialogProps) {
  const { initialCategory, initialLocationView, onClose, onNavigateAway } = props
  const t = useTranslation()
  const isPhone = useCompactLayout()
  const { taskId, source: resourceSource } = useAddDialogSource(props)
  const source = useResourceActionSource(resourceSource)
  const changes = usePendingResourceChanges(source)
  const { announce, region } = useLiveAnnouncer()
  const announcer = useResourceWriteAnnouncer(announce)
  // A hook can't be skipped, so without a task it gets a blank id and is told by the second
  // argument that there is none.
  const planLink = useRemovalPlanFor(taskId ?? '', taskId !== undefined)
  const writes = useResourceWrites({
    source,
    changes,
    announcer,
    announce,
    planLink,
    sessionsInFolders: useSessionsInFolders(taskId),
  })
  const picks = usePickChangeRegistry()
  // Null while nothing is asked. An object means that the confirmation is open, even when it has
  // no next to run afterwards.
  const [closing, setClosing] = useState<{ next?: (() => void) | undefined } | null>(null)

  const categories = dialogCategories(props.mode)
  const { data: resources } = useTaskResources(taskId)
  // Undefined until the person chooses, null for the list of kinds on a phone, and otherwise the
  // chosen kind. The first two must stay apart, because only undefined falls back to the kind the
  // dialog begins with.
  const [chosen, choose] = useState<ResourceCategory | null>()
  // A task's resources are undefined while they are read, which lets firstCategory wait for them.
  // A composer has its resources at hand in the source.
  const first = firstCategory({
    requested: initialCategory,
    remembered: lastCategory.read(),
    resources: taskId === undefined ? source.resources : resources,
    kinds: categories.map(({ key }) => key),
  })
  // A phone shows one thing at a time, and begins with the kinds when they were asked for.
  const begins = isPhone && initialCategory === 'kinds' ? null : first
  // The beginning is worked out anew on each render until something is chosen. With nothing
  // requested or remembered, a task shows no kind at first and moves to that of its newest
  // resource once they are read.
  const category = chosen === undefined ? begins : chosen
  const { data: repos } = useRepositoryList()
  // Keeps the context value the same between renders until the repositories change.
  const repoNames = useMemo(() => repoDisplayNames(repos ?? []), [repos])

  function open(next: ResourceCategory): void {
    choose(next)
    // Only a kind that was clicked is remembered, not the one that the dialog began with.
    lastCategory.update(() => next)
  }
  function close(next?: () => void): void {
    // The owner is told to close before next runs, and onNavigateAway follows only when there was
    // a next, so a plain close never reports that the person went elsewhere.
    onClose()
    next?.()
    if (next) onNavigateAway?.()
  }
  // Summed from the registry on each render. Picks of 2 adds with 1 removal and of 1 add give 3
  // adds and 1 removal: a pickCount of 4, and a button that says save, since a single removal
  // rules out the wording for adding.
  const totals = { adds: 0, removes: 0 }
  for (const { adds, removes } of picks.changes.values()) {
    totals.adds += adds
    totals.removes += removes
  }
  const pickCount = totals.adds + totals.removes
  // With picks open, next is put into the state and not run, so that it can still follow once the
  // person has saved or discarded. Keeping the picks drops it.
  const requestClose = (next?: () => void) => (pickCount > 0 ? setClosing({ next }) : close(next))
  // Undefined while a phone shows the list of kinds or no kind is settled yet. The description
  // then falls back to the title, and there is no way back to the kinds to offer.
  const label = categories.find(({ key }) => key === category)
  const title = t(props.mode === 'task' ? 'taskDetail.addDialog.titleTask' : 'taskDetail.addDialog.titleCollect')

  const kinds = (
    <nav
      aria-label={title}
      className={styles.kinds}
      onKeyDown={(event: KeyboardEvent<HTMLElement>) => moveFocusByArrow(event.currentTarget, event, 'y')}
    >
      {categories.map(({ key, label: name, icon: Icon }) => {
        // Only live resources count, so one that was archived does not add to the number beside
        // its kind.
        const count = source.resources.filter(
          (resource) => resource.bindingState === 'live' && categoryOf(resource) === key,
        ).length
        return (
          <button
            key={key}
            type="button"
            aria-current={key === category || undefined}
            className={styles.kind}
            onClick={() => open(key)}
          >
            <Icon aria-hidden className={iconClass()} />
            {t(name)}
            {count > 0 && <span className={styles.count}>{count}</span>}
          </button>
        )
      })}
    </nav>
  )
  return (
    <Dialog open onOpenChange={(next) => !next && requestClose()}>
      <DialogContent className={styles.dialog} data-phone={isPhone || undefined}>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <VisuallyHidden>
            <DialogDescription>{label ? t(label.label) : title}</DialogDescription>
          </VisuallyHidden>
        </DialogHeader>
        <RepoNamesContext value={repoNames}>
          <PickChangesContext value={picks.registry}>
            <PhoneKindsContext
              value={isPhone && label ? { kindLabel: t(label.label), onBackToKinds: () => choose(null) } : null}
            >
              <div className={styles.body}>
                {(!isPhone || category === null) && kinds}
                {/* What was typed or picked in one kind is still there after a look at another. */}
                {categories.map(({ key }) => (
                  <CategoryContent
                    key={key}
                    category={key}
                    shown={key === category}
                    target={props}
                    source={source}
                    changes={changes}
                    writes={writes}
                    announcer={announcer}
                    initialLocationView={initialLocationView}
                    onClose={requestClose}
                  />
                ))}
              </div>
            </PhoneKindsContext>
          </PickChangesContext>
        </RepoNamesContext>
        {region}
        {writes.dialog}
        <DialogFooter>
          {pickCount === 0 ? (
            <Button onClick={() => close()}>{t('taskDetail.addDialog.done')}</Button>
          ) : (
            <>
              <Button onClick={() => requestClose()}>{t('common.cancel')}</Button>
              <Button
                variant="primary"
                onClick={() => {
                  // Applied before closing, since the owner may take the dialog down as soon as
                  // onClose is called.
                  picks.applyAll()
                  close()
                }}
              >
                {totals.removes > 0 ? t('common.save') : t('taskDetail.addDialog.addPicked', { count: totals.adds })}
              </Button>
            </>
          )}
        </DialogFooter>
        <UnsavedChangesConfirm
          changes={totals}
          open={closing !== null}
          onKeep={() => setClosing(null)}
          onDiscard={() => {
            // The picks are dropped first, then the dialog closes and the action that was waiting
            // runs.
            picks.discardAll()
            close(closing?.next)
          }}
          onSave={() => {
            // Saving takes the same way out as discarding, but the picks are applied before next
            // can lead elsewhere.
            picks.applyAll()
            close(closing?.next)
          }}
        />
      </DialogContent>
    </Dialog>
  )
}
