/*
 * Shows the add dialog's content for one resource category, in one of three layouts: places to
 * pick, issues or pull requests to explore, or a form above a plain list. The place layout gathers
 * picks in local state and registers how to commit or drop them. The other two filter the source's
 * resources by `categoryOf`, hand the same writes and announcer to their lists, and share one way
 * of opening a row. A held resource is previewed only when the target is an existing task, because
 * the preview is read by task id.
 */
import { useState, type CSSProperties } from 'react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { openExternalAddress, safeLink } from '#ui/foundation/links/external-address.ts'
import { useDebouncedValue } from '#ui/foundation/helpers/use-debounced-value.ts'
import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAddDialogPreviewRoom, useAddDialogPreviewToggle } from '#ui/providers/add-dialog/dialog-preview.tsx'
import { AddDialogKindScreen } from '#ui/providers/add-dialog/dialog-screen.tsx'
import { AddDialogSplit } from '#ui/providers/add-dialog/dialog-split.tsx'
import { useRegisterPickChanges } from '#ui/providers/add-dialog/pick-changes.tsx'
import type { ResourceActionSource } from '#ui/providers/add-dialog/resource-actions.ts'
import type { PendingResourceChanges } from '#ui/providers/add-dialog/use-pending-resource-changes.ts'
import type { ExplorerCandidate } from '#ui/providers/explorer/candidate.ts'
import { itemOfCandidate } from '#ui/providers/explorer/picks/place-choice.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import { hasItemsOfKind } from './providers/provider-panel.tsx'
import { PreviewPanel } from '#ui/session/previews/preview-panel.tsx'
import { DeletedNotes } from '../list/deleted-notes.tsx'
import { ResourceList } from '../list/resource-list.tsx'
import type { ResourceWrites } from '../list/use-resource-writes.tsx'
import type { ResourceWriteAnnouncer } from '../list/write-announcer.ts'
import styles from './add-dialog.module.css'
import { categoryOf, heldUrls } from './categories.ts'
import type { AddResourceTarget, LocationView, ResourceCategory } from './dialog-input.ts'
import { LocationPicker } from './locations/location-picker.tsx'
import { noPicks } from './locations/location-picks.ts'
import { countNewPlaces } from './locations/location-slot.ts'
import { LocationSummary } from './locations/location-summary.tsx'
import { useCommitPicks } from './locations/use-commit-picks.ts'
import { FileForm } from './pickers/file-form.tsx'
import { LinkForm } from './pickers/link-form.tsx'
import { NoteForm } from './pickers/note-form.tsx'
import { ProviderSectionHost } from './providers/provider-section.tsx'
import { ResourcePreview } from './resource-preview.tsx'

interface CategoryContentProps {
  category: ResourceCategory
  /**
   * Going back to false hides the content without unmounting it, so what was typed or picked in
   * this category is still there on return.
   */
  shown: boolean
  target: AddResourceTarget
  source: ResourceActionSource
  changes: PendingResourceChanges
  writes: ResourceWrites
  announcer: ResourceWriteAnnouncer
  /**
   * Read only by the location category; the other layouts ignore it.
   */
  initialLocationView: LocationView | undefined
  /** Asks first when something was picked and not saved. */
  onClose: (next?: () => void) => void
}

/** What one kind of resources is added from, and those that the task has. */
export function CategoryContent(props: CategoryContentProps) {
  const { shown } = props
  // Latches to true and is never set back. A category that nobody has opened mounts nothing, so
  // its queries and state don't start early.
  const [wasShown, setWasShown] = useState(shown)
  // Setting state during render makes React run this component again before it commits, so the
  // `null` below is not painted on the first showing. The `!wasShown` test is what stops this from
  // looping.
  if (shown && !wasShown) setWasShown(true)
  if (!wasShown) return null
  // Both wrappers get `hidden`, since the content stays mounted behind the category that is shown
  // now.
  return (
    <div hidden={!shown} className={styles.content}>
      <AddDialogKindScreen hidden={!shown}>
        <Content {...props} />
      </AddDialogKindScreen>
    </div>
  )
}

function Content(props: CategoryContentProps) {
  const { category } = props
  // Locations leave here first. Issues and pull requests share a layout, and passing `category`
  // again after the spread gives `ProviderContent` the narrowed type that it asks for. Notes,
  // links and files remain for the list.
  if (category === 'location') return <LocationContent {...props} />
  return category === 'issue' || category === 'pr' ? (
    <ProviderContent {...props} category={category} />
  ) : (
    <ListedContent {...props} />
  )
}

function LocationContent({ target, source: { resources }, writes, initialLocationView }: CategoryContentProps) {
  // Held here and not in the picker, because the picker and the summary both change the same picks
  // and the registration below has to count, save and reset them.
  const [picks, setPicks] = useState(noPicks)
  const commit = useCommitPicks({ target, resources, removeResources: writes.remove })
  // Gives the dialog the size of the unsaved change, a way to save it and a way to drop it. Adds
  // are counted against the target and its resources, not simply as the number of picks. The
  // callbacks close over the picks of this render, so the registration has to be renewed as they
  // change.
  useRegisterPickChanges(
    'location',
    { adds: countNewPlaces(target, resources, picks), removes: picks.removed.size },
    () => commit(picks),
    () => setPicks(noPicks),
  )
  return (
    <>
      <LocationPicker mode={target.mode} picks={picks} onChange={setPicks} initialView={initialLocationView} />
      <LocationSummary target={target} resources={resources} picks={picks} onChange={setPicks} />
    </>
  )
}

/** How the resources of a list are opened from it. */
function useResourceOpener({ target, onClose }: Pick<CategoryContentProps, 'target' | 'onClose'>) {
  const showTask = useShowTask()
  // Returns undefined for a resource that can't be opened from the list. A link whose address
  // `safeLink` refuses falls through to the next test and ends there too, as it is no note.
  return (resource: TaskResourceRecord): (() => void) | undefined => {
    if (resource.kind === 'link' && safeLink(resource.url)) return () => openExternalAddress(resource.url)
    if (resource.kind !== 'note' || target.mode !== 'task') return undefined
    // A note is a page of its own task, so the dialog has to close first. Navigation is passed to
    // `onClose` as the next step and not called directly, which lets the question about unsaved
    // picks come before the page changes.
    const { taskId } = target
    return () => onClose(() => showTask({ taskId, note: { noteId: resource.id } }))
  }
}

/** Issues or pull requests to pick, and below them those that the task has. One preview serves both. */
function ProviderContent(props: CategoryContentProps & { category: 'issue' | 'pr' }) {
  const { category, target, source, changes, writes, announcer, onClose } = props
  const t = useTranslation()
  const openerOf = useResourceOpener(props)
  // Holds one of two things: an object is a candidate from the explorer, a string is the id of a
  // resource the task already has. One state for both means that choosing in one list replaces the
  // choice in the other.
  const [previewed, preview] = useState<ExplorerCandidate | string>()
  // The preview follows this delayed value. If the pointer crosses three rows within 100 ms, the
  // first two are replaced before the 150 ms are over, and only the last is previewed if the
  // pointer rests there.
  const settled = useDebouncedValue(previewed, passingByMs)
  const resources = source.resources.filter((resource) => categoryOf(resource) === category)
  const { data: providers = [] } = useProvidersQuery()
  // One connected provider with items of this category is enough. While the providers load the
  // list is empty, so this starts as false.
  const hasItems = providers.some(({ connected, id }) => connected && hasItemsOfKind(id, category))
  // Room for a preview is wanted when there is something to fill it: items to explore, or held
  // resources of an existing task. Staged resources alone don't count, as they get no preview
  // below.
  const room = useAddDialogPreviewRoom(hasItems || (resources.length > 0 && target.mode === 'task'))
  const { toggle, shortcut } = useAddDialogPreviewToggle(room.room)
  // Taken from `previewed` and not from `settled`, so the marked row changes at once while the
  // preview waits. A candidate from the explorer marks no row in the held list.
  const current = typeof previewed === 'string' ? previewed : undefined
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys come from the controls in it
    <div ref={room.measureBody} className={styles.listed} onKeyDown={(event) => void shortcut(event)}>
      <AddDialogSplit
        panelId={`add-dialog-${category}`}
        listClassName={styles.explorerPane}
        list={
          <>
            <ProviderSectionHost
              kind={category}
              target={target}
              announcer={announcer}
              heldUrls={heldUrls(resources)}
              onPreview={room.show ? preview : undefined}
              toolbarEnd={toggle}
              onClose={onClose}
            />
            {resources.length > 0 && (
              <div className={styles.held} style={{ '--held': resources.length } as CSSProperties}>
                <ResourceList
                  label={t('taskDetail.addDialog.provider.linkedFilterCurrent')}
                  emptyText={t(`taskDetail.addDialog.empty.${category}`)}
                  resources={resources}
                  source={source}
                  changes={changes}
                  writes={writes}
                  announcer={announcer}
                  current={current}
                  onCurrentChange={preview}
                  openerOf={openerOf}
                />
              </div>
            )}
          </>
        }
        preview={
          room.show &&
          (typeof settled === 'object' ? (
            <div className={styles.previewed}>
              <PreviewPanel key={settled.key} item={itemOfCandidate(settled)} />
            </div>
          ) : (
            <ResourcePreview
              taskId={target.mode === 'task' ? target.taskId : ''}
              resource={target.mode === 'task' ? resources.find(({ id }) => id === settled) : undefined}
            />
          ))
        }
      />
    </div>
  )
}

/** Rows that the pointer only crosses are not read. */
const passingByMs = 150

function ListedContent(props: CategoryContentProps) {
  const { category, target, source, changes, writes, announcer } = props
  const t = useTranslation()
  const openerOf = useResourceOpener(props)
  const [current, setCurrent] = useState<string>()
  // `Content` sends locations elsewhere, so in practice this equals `category`. It selects the
  // form and the text for an empty list.
  const kind = category === 'location' ? 'link' : category
  const resources = source.resources.filter((resource) => categoryOf(resource) === category)
  // Looked up on each render, so when the chosen resource is removed, the first one left takes its
  // place. It is undefined only when the list is empty.
  const selected = resources.find(({ id }) => id === current) ?? resources[0]
  // Unlike the provider layout, nothing here can be previewed before the task exists, so a
  // composer gets neither the preview nor its toggle.
  const hasPreview = target.mode === 'task' && resources.length > 0
  const room = useAddDialogPreviewRoom(hasPreview)
  const preview = useAddDialogPreviewToggle(hasPreview && room.room)

  // Note and file forms need a task id and appear only for an existing task, while the link form
  // takes either target. A restored note becomes the current one through the same setter that the
  // list uses.
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys come from the controls in it
    <div ref={room.measureBody} className={styles.listed} onKeyDown={(event) => void preview.shortcut(event)}>
      <div className={styles.adder}>
        {kind === 'note' && target.mode === 'task' && <NoteForm taskId={target.taskId} announcer={announcer} />}
        {kind === 'file' && target.mode === 'task' && <FileForm taskId={target.taskId} announcer={announcer} />}
        {kind === 'link' && <LinkForm kind="link" target={target} announcer={announcer} />}
        {preview.toggle}
      </div>
      <AddDialogSplit
        panelId={`add-dialog-${category}`}
        list={
          <>
            <ResourceList
              label={t(`taskDetail.addDialog.category.${category}`)}
              emptyText={t(`taskDetail.addDialog.empty.${kind}`)}
              resources={resources}
              source={source}
              changes={changes}
              writes={writes}
              announcer={announcer}
              current={selected?.id}
              onCurrentChange={setCurrent}
              openerOf={openerOf}
            />
            {kind === 'note' && target.mode === 'task' && (
              <DeletedNotes taskId={target.taskId} announcer={announcer} onRestored={setCurrent} />
            )}
          </>
        }
        preview={room.show && target.mode === 'task' && <ResourcePreview taskId={target.taskId} resource={selected} />}
      />
    </div>
  )
}
