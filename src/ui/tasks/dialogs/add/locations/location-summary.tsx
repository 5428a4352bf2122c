/*
 * Draws the list of a task's places: picked ones and clones first, then worktrees that are still
 * being made, then what the task has or the composer has staged. It keeps no picks of its own.
 * Each button hands `onChange` a step built from the functions in `location-picks.ts`, and the
 * caller's next `picks` bring the result back. `LocationRow` draws a single line, while the label
 * helpers choose its words from whatever facts a place has.
 */
import { Folder, FolderGit2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { launchStrategyFromParams } from '#ui/foundation/links/launch-strategy.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PickBadge, RemoveToggle } from '#ui/providers/add-dialog/pick-rows.tsx'
import { StagedRepoChip } from '#ui/tasks/composer/repo/staged-repo-chip.tsx'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { usePendingTaskWorktrees } from '#ui/work/tasks/task-worktrees.ts'
import type { AddResourceTarget } from '../dialog-input.ts'
import { replaceConfig, setRemoved, togglePick, withoutClone, type LocationPicks } from './location-picks.ts'
import styles from './locations.module.css'

/**
 * Narrowed to the two kinds that are places, so that the helpers below need only one check of
 * `kind` to tell them apart.
 */
type PlaceResource = Extract<TaskResourceRecord, { kind: 'worktree' | 'folder' }>

interface LocationSummaryProps {
  target: AddResourceTarget
  resources: readonly TaskResourceRecord[]
  picks: LocationPicks
  /**
   * Takes a step from the picks before to the picks after, not a finished value. A handler from an
   * older render therefore carries no old copy of the picks that would undo a later change.
   */
  onChange: (change: (picks: LocationPicks) => LocationPicks) => void
}

/** Where the task works, and will work once the picks are saved. */
export function LocationSummary({ target, resources, picks, onChange }: LocationSummaryProps) {
  const t = useTranslation()
  // Empty until the repositories have loaded, so each reader of these names needs a fallback.
  const names = repoDisplayNames(useRepositoryList().data ?? [])
  // The hook below is called in collect mode too, with undefined, because React needs the same
  // hooks in each render.
  const taskId = target.mode === 'task' ? target.taskId : undefined
  const pending = usePendingTaskWorktrees(taskId)
  // Only archived places are left out. One that is being removed still shows, and so does a
  // worktree that is gone, which gets a tag of its own.
  const places = resources.flatMap((resource): PlaceResource[] =>
    (resource.kind === 'worktree' || resource.kind === 'folder') && resource.bindingState !== 'archived'
      ? [resource]
      : [],
  )
  // A task's branches mostly have the same name in each repository.
  const hasSeveralRepos = new Set(places.flatMap((place) => (place.kind === 'worktree' ? place.repo.id : []))).size > 1
  // Places marked for removal count as well: their rows stay until the picks are saved.
  const isEmpty = places.length + picks.picked.length + picks.clones.length + pending.length === 0
  return (
    <section aria-labelledby="add-dialog-places" className={styles.summary}>
      <h3 id="add-dialog-places" className={styles.heading}>
        {t('taskDetail.resources.locations.heading')}
      </h3>
      {isEmpty && <p className={styles.path}>{t('taskDetail.resources.locations.none')}</p>}
      {picks.picked.map(({ item, configs }) =>
        item.kind === 'folder' ? (
          <LocationRow
            key={item.key}
            label={item.name}
            isFolder
            action={(name) => (
              <>
                <PickBadge add />
                <RemoveToggle
                  name={name}
                  marked={false}
                  onChange={() => onChange((before) => togglePick(before, item, undefined))}
                />
              </>
            )}
          />
        ) : (
          configs.map((config, index) => (
            <StagedRepoChip
              key={`${item.key}:${index}`}
              config={config}
              name={item.name}
              ownTaskId={taskId}
              onChange={(value) =>
                onChange((before) =>
                  replaceConfig(before, item.key, index, launchStrategyFromParams(item.repo.id, item.repo.path, value)),
                )
              }
              onRemove={() => onChange((before) => replaceConfig(before, item.key, index, undefined))}
            />
          ))
        ),
      )}
      {picks.clones.map(({ cloneUrl, name }) => (
        <LocationRow
          key={cloneUrl}
          label={name}
          tag={cloneUrl}
          action={() => (
            <>
              <PickBadge add />
              <RemoveToggle
                name={name}
                marked={false}
                onChange={() => onChange((before) => withoutClone(before, cloneUrl))}
              />
            </>
          )}
        />
      ))}
      {pending.map(({ id, repoConfig }) => (
        <LocationRow key={id} label={pendingLabel(t, repoConfig, names)} pending action={() => null} />
      ))}
      {places.map((place) => {
        // A mark only, kept in the picks by the resource's id. The row stays in the list, so the
        // same toggle can take the mark back.
        const marked = picks.removed.has(place.id)
        return (
          <LocationRow
            key={place.id}
            label={placeLabel(t, place, target.mode, names)}
            tag={target.mode === 'collect' ? undefined : placeTag(t, place, hasSeveralRepos ? names : undefined)}
            isFolder={place.kind === 'folder'}
            marked={marked}
            action={(name) => (
              <RemoveToggle
                name={name}
                marked={marked}
                onChange={(next) => onChange((before) => setRemoved(before, place.id, next))}
              />
            )}
          />
        )
      })}
    </section>
  )
}

interface LocationRowProps {
  label: string
  tag?: string | undefined
  isFolder?: boolean
  /** The place is still being made. */
  pending?: boolean
  /** The place goes when the picks are saved. */
  marked?: boolean
  /** Gets the place's whole name. */
  action: (name: string) => ReactNode
}

/**
 * Draws one place and calls `action` with its whole name, so that a button can tell which place it
 * acts on. The label `fix` with the tag `app · worktree` gives `fix (app · worktree)`; without a
 * tag it is the label alone.
 */
export function LocationRow({
  label,
  tag,
  isFolder = false,
  pending = false,
  marked = false,
  action,
}: LocationRowProps) {
  const Icon = isFolder ? Folder : FolderGit2
  // The attributes get undefined, not false: React would write a false one out as the text
  // "false", and a style that asks only whether `data-struck` is there would still apply.
  return (
    <div className={styles.place} data-struck={pending || marked || undefined} aria-busy={pending || undefined}>
      <Icon aria-hidden className={iconClass()} />
      <span title={label} className={styles.name}>
        {label}
      </span>
      {tag && <span className={styles.path}>{tag}</span>}
      {marked && <PickBadge />}
      {action(tag ? `${label} (${tag})` : label)}
    </div>
  )
}

/**
 * Takes the first fact that names the place, from the most to the least exact.
 */
function placeLabel(
  t: Translator,
  place: PlaceResource,
  mode: AddResourceTarget['mode'],
  names: ReadonlyMap<string, string>,
): string {
  if (place.kind === 'folder') return place.name
  // Asked before `isMain`, so the repository's own folder on the branch `trunk` is called `trunk`.
  // The general words for that folder are left for when no branch is known.
  if (place.branch) return place.branch
  if (place.isMain) return t('taskDetail.resources.locations.repoFolder')
  // Neither a branch nor the main folder. In the composer this reads as a new branch; in a task
  // the repository's name has to do, from the record itself if the list does not have it.
  return mode === 'collect'
    ? t('taskDetail.resources.locations.newBranch')
    : (names.get(place.repo.id) ?? place.repo.name)
}

/** `repoNames`: where the tag has to tell the repository, too. */
function placeTag(
  t: Translator,
  place: PlaceResource,
  repoNames: ReadonlyMap<string, string> | undefined,
): string | undefined {
  if (place.kind === 'folder') return undefined
  const { repo, goneAt, isMain } = place
  // The order matters: a main worktree that is gone is tagged as gone, not as in place.
  const kind = goneAt !== null ? 'gone' : isMain ? 'inPlace' : 'worktree'
  const tag = t(`taskDetail.resources.locations.${kind}`)
  // With `fix` in both `app` and `web`, the labels are the same and only the tags, `app · …` and
  // `web · …`, tell the rows apart. With one repository the name would add nothing.
  return repoNames ? `${repoNames.get(repo.id) ?? repo.name} · ${tag}` : tag
}

/**
 * The strategies carry different fields, hence the `in` checks. An empty branch falls through as a
 * missing one does: first to the repository's name, then to the general words.
 */
const pendingLabel = (t: Translator, config: RepoConfig, names: ReadonlyMap<string, string>): string =>
  ('branch' in config && config.branch) ||
  ('branchName' in config && config.branchName) ||
  names.get(config.repoId) ||
  t('taskDetail.resources.locations.newBranch')
