/*
 * Shows the catalogue of repositories and folders and lets the person open, add or remove places,
 * one at a time or several together. `useLocationItems` merges two queries into one list, and
 * `useGonePaths` asks which of its paths no longer exist. `LocationSection` keeps two pieces of
 * state: what is ticked, and what the dialog asks about. Each way to remove fills the second, and
 * only the dialog's confirmation reaches `useRemoveLocations`.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { Folder, FolderGit2, FolderPlus, Plus, Trash2 } from 'lucide-react'
import { useMemo, useState, type ReactNode } from 'react'
import type { FsResourceRecord, RepoRecord } from '#common/repositories/catalog.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { shortenHome, useHomeFolder } from '#ui/foundation/home-folder.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'
import { useFsResources, useRepositoryList } from '#ui/work/tasks/places.ts'
import { useBusyTerminals } from '#ui/work/tasks/task-worktrees.ts'
import { useTaskCounts } from '#ui/work/tasks/tasks.ts'
import { EndingPrograms } from '#ui/tasks/resources/worktrees/ending-programs.tsx'
import type { RepositoriesView } from '../page-view.ts'
import styles from '../repositories.module.css'
import { TrustBadge } from './trust-badge.tsx'
import { useAddFolder } from './use-add-folder.ts'

/**
 * `kind` decides the type of `record`, and also the texts, the icon and the call that removes the
 * place.
 */
type LocationItem = { id: string; name: string; path: string } & (
  | { kind: 'repo'; record: RepoRecord }
  | { kind: 'folder'; record: FsResourceRecord }
)

/** Every repository, then every folder. What was copied for a task belongs to that task alone. */
function useLocationItems(): { items: readonly LocationItem[]; loading: boolean; error: Error | null } {
  const { data: repos, error: reposError } = useRepositoryList()
  const { data: resources, error: resourcesError } = useFsResources()
  const items = useMemo(() => {
    // Worked out from all repositories together, not one by one. The record's own name is used
    // when there is no entry for its id.
    const names = repoDisplayNames(repos ?? [])
    return [
      ...(repos ?? []).map((record): LocationItem => {
        const { id, path, name } = record
        return { kind: 'repo', id, path, name: names.get(id) ?? name, record }
      }),
      ...(resources ?? [])
        .filter(({ kind, ownerTaskId }) => kind === 'folder' && ownerTaskId === null)
        .map((record): LocationItem => ({
          kind: 'folder',
          id: record.id,
          path: record.path,
          name: record.name,
          record,
        })),
    ]
  }, [repos, resources])
  // A failure counts only while its list has no data, so a failed reload leaves the earlier list
  // without an alert. If just one list can't be read, the error is shown and the places of the
  // other still appear.
  const error = (repos ? null : reposError) ?? (resources ? null : resourcesError)
  return { items, loading: !error && (!repos || !resources), error }
}

/** The back end looks for no more at once. */
const maxSoughtPaths = 1000

/** The paths at which nothing is any more. */
function useGonePaths(items: readonly LocationItem[]): ReadonlySet<string> | undefined {
  const { app } = useBackendClient()
  // Places beyond the first thousand are not looked for, and so are never shown as gone.
  const paths = items.slice(0, maxSoughtPaths).map(({ path }) => path)
  const { data } = useQuery({
    queryKey: ['gonePaths', paths],
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).statPaths(paths),
    enabled: paths.length > 0,
    // Keeps only the paths that don't exist. For one present and one missing path the set holds
    // just the missing one.
    select: (facts) => new Set(facts.flatMap(({ path, exists }) => (exists ? [] : path))),
  })
  // Undefined until there is an answer. The section treats that as "not gone", so no row is marked
  // too early.
  return data
}

export function LocationSection({ open }: { open: (view: RepositoriesView) => void }) {
  const t = useTranslation()
  const section = useSettingsSections()
  const addFolder = useAddFolder(open)
  const { items, loading, error } = useLocationItems()
  const gone = useGonePaths(items)
  // Null means that the person isn't selecting, an empty set that they are but have ticked
  // nothing. The checkboxes toggle with `symmetricDifference`, which returns a new set, so React
  // notices the change.
  const [picked, setPicked] = useState<ReadonlySet<string> | null>(null)
  // What the dialog asks about, and also what opens it: it is open as long as this isn't empty.
  const [removed, setRemoved] = useState<readonly LocationItem[]>([])
  const { remove, isRemoving } = useRemoveLocations()
  // Drawn from the current items, so an id that has left the list is neither counted nor removed,
  // even if it is still in `picked`.
  const chosen = items.filter(({ id }) => picked?.has(id))
  // The first of them, even when there are several, and undefined while the dialog is closed. Uses
  // that mean a single place check the length themselves.
  const [only] = removed
  // Feeds the list of programs in the dialog, and the confirm button stays pending while this
  // loads. The last argument is false while nothing is being asked.
  const ending = useBusyTerminals({ repoIds: removed.map(({ id }) => id) }, removed.length > 0)
  // Of several places, those that tasks work in stay.
  const counts = useTaskCounts(removed.length === 1 ? [only!.id] : [])
  // Names the tasks in the warning for a single place. Several places are sent with no id to
  // count, in line with the other way in which they are removed.
  const affected = counts.data?.[only?.id ?? '']
  return (
    <SettingsSection
      {...section('repositories')}
      surface="plain"
      aside={
        <div className={styles.aside}>
          {picked && (
            <Button size="sm" variant="destructive" disabled={chosen.length === 0} onClick={() => setRemoved(chosen)}>
              {t('settings.repositories.removePicked', { count: chosen.length })}
            </Button>
          )}
          {(picked || items.length > 1) && (
            <Button
              size="sm"
              variant="ghost"
              aria-pressed={picked !== null}
              onClick={() => setPicked(picked ? null : new Set())}
            >
              {t(picked ? 'common.done' : 'settings.repositories.select')}
            </Button>
          )}
          {!picked && (
            <>
              <Button size="sm" onClick={() => void addFolder()}>
                <FolderPlus aria-hidden />
                {t('settings.locations.addFolder')}
              </Button>
              <Button size="sm" variant="primary" data-opens="add" onClick={() => open({ kind: 'add' })}>
                <Plus aria-hidden />
                {t('settings.repositories.add')}
              </Button>
            </>
          )}
        </div>
      }
    >
      {loading && <LoadingStatus label={t('common.loading')} />}
      {error && <p role="alert">{error.message}</p>}
      {!loading && !error && items.length === 0 && (
        <p className={styles.emptyList}>{t('settings.repositories.empty')}</p>
      )}
      {items.length > 0 && (
        <ul aria-label={t('settings.repositories.sectionTitle')} className={styles.rows}>
          {items.map((item) => (
            <LocationRow
              key={item.id}
              item={item}
              isGone={gone?.has(item.path) ?? false}
              picker={
                picked && (
                  <Checkbox
                    aria-label={t('settings.repositories.selectRow', { name: item.name })}
                    checked={picked.has(item.id)}
                    onCheckedChange={() => setPicked(picked.symmetricDifference(new Set([item.id])))}
                  />
                )
              }
              onOpen={() => open({ kind: item.kind, id: item.id })}
              onRemove={() => setRemoved([item])}
            />
          ))}
        </ul>
      )}
      <ConfirmDialog
        open={only !== undefined}
        destructive
        title={
          removed.length === 1
            ? t('settings.repositories.removeQuestion', { name: only?.name ?? '' })
            : t('settings.repositories.removeManyQuestion', { count: removed.length })
        }
        description={t(
          removed.some(({ kind }) => kind === 'repo')
            ? 'settings.repositories.removeNote'
            : 'settings.repositories.removeFolderNote',
          { count: removed.length },
        )}
        warning={affected && t('settings.repositories.removeTasks', { count: affected.count, name: affected.name })}
        confirmLabel={t('common.remove')}
        pending={isRemoving || ending.isLoading || counts.isLoading}
        onConfirm={async () => {
          // `remove` never rejects, so the dialog closes after a failure as well. Only a success
          // ends the selection; otherwise the ticks stay for another try.
          const areGone = await remove(removed)
          setRemoved([])
          if (areGone) setPicked(null)
        }}
        onClose={() => setRemoved([])}
      >
        <EndingPrograms terminals={ending.data ?? []} />
      </ConfirmDialog>
    </SettingsSection>
  )
}

/** Takes places off the catalogue. Their files stay. */
function useRemoveLocations() {
  const t = useTranslation()
  const { app } = useBackendClient()
  const { mutateAsync, isPending } = useMutation({
    // Answers how many repositories were kept, which is 0 for folders and for a single repository.
    async mutationFn(items: readonly LocationItem[]) {
      const repoIds = items.flatMap(({ kind, id }) => (kind === 'repo' ? [id] : []))
      // Folders go one after another and before any repository. If one fails, those before it are
      // already off the list, and the repositories haven't been touched.
      for (const { kind, id } of items) if (kind === 'folder') await app.removeFsResource(id)
      if (repoIds.length === 0) return 0
      // The question names what a single item takes along. Of several, repositories in use stay.
      if (items.length === 1) {
        await app.removeRepo(repoIds[0]!)
        return 0
      }
      // Decided by the number of items, not of repositories: one folder and one repository picked
      // together also come here, so a repository in use stays. If three are sent and two come back
      // as removed, the answer is 1.
      const { removedRepoIds } = await app.removeUnusedRepos(repoIds)
      return repoIds.length - removedRepoIds.length
    },
    // Keeping some still counts as success, so this is a warning and the selection ends.
    onSuccess: (kept) => kept > 0 && toast.warning({ title: t('settings.repositories.keptInUse', { count: kept }) }),
    onError: (error) => reportTaskFailure('settings.repositories.removeFailed', error),
  })
  return {
    // Turns the outcome into a boolean. The failure itself has been reported by `onError`, so the
    // caller needs no `catch`.
    remove: (items: readonly LocationItem[]) =>
      mutateAsync(items).then(
        () => true,
        () => false,
      ),
    isRemoving: isPending,
  }
}

interface LocationRowProps {
  item: LocationItem
  /**
   * False also while the answer is pending.
   */
  isGone: boolean
  /**
   * The checkbox while the person is selecting, otherwise null, which renders nothing.
   */
  picker: ReactNode
  onOpen: () => void
  onRemove: () => void
}

/**
 * One place as a list item. The opener is a button of its own beside the checkbox, the badge and
 * the remove button, because buttons can't be nested. Removing only reports to the parent, which
 * asks first.
 */
function LocationRow({ item, isGone, picker, onOpen, onRemove }: LocationRowProps) {
  const t = useTranslation()
  const home = useHomeFolder()
  const { kind, id, name, path, record } = item
  const Icon = kind === 'repo' ? FolderGit2 : Folder
  return (
    <li className={styles.row}>
      {picker}
      <button type="button" data-opens={`${kind} ${id}`} className={styles.opener} onClick={onOpen}>
        <Icon aria-hidden className={iconClass('md')} />
        <span className={styles.name}>{name}</span>
        <span className={styles.path}>
          {shortenHome(path, home)}
          {isGone && (
            <span className={styles.gone}>
              {t(kind === 'repo' ? 'settings.repositories.gone' : 'settings.locations.gone')}
            </span>
          )}
        </span>
      </button>
      <TrustBadge record={record} />
      <IconButton
        size="xs"
        className={styles.onHover}
        label={t(kind === 'repo' ? 'settings.repositories.removeAria' : 'settings.locations.removeFolderAria', {
          name,
        })}
        onClick={onRemove}
      >
        <Trash2 aria-hidden />
      </IconButton>
    </li>
  )
}
