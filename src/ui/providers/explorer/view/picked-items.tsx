/*
 * Shows the picks as a row of chips and lets a person choose a worktree place for each pick that
 * has a candidate, or remove the pick. The picks belong to the caller: a changed place goes up as
 * a whole new pick, a removal as the pick's key. The options for a place are worked out anew on
 * each render from the candidate and the repositories known at that time.
 */
import { GitBranch } from 'lucide-react'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { ChipButton, ChipLabel, ChipRemoveButton, SegmentedChip } from '#ui/components/chips/segmented-chip.tsx'
import { SimpleDropdownPicker } from '#ui/components/menus/simple-dropdown-picker.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { linkIcons } from '#ui/work/rows/resource-icons.tsx'
import { shortReference } from '#ui/work/rows/resource-label.ts'
import { useRepositoryHostMatches } from '#ui/providers/data/repository-matches.ts'
import { placeIdentity, placeOptions, type KnownRepositories, type PlaceOption } from '../picks/place-choice.ts'
import type { Pick } from '../picks/use-commit-picks.ts'
import styles from './explorer.module.css'

interface PickedItemsProps {
  picks: readonly Pick[]
  onChange: (pick: Pick) => void
  onRemove: (key: string) => void
}

/**
 * Stands for "no worktree" among the option keys in the picker, so no option may have this key.
 */
const none = 'none'

/** What will be added, each with the worktree that it brings along. It stays whatever is searched for next. */
export function PickedItems({ picks, onChange, onRemove }: PickedItemsProps) {
  const t = useTranslation()
  const { data: matches, hasCodeHostingProvider, isLoading } = useRepositoryHostMatches()
  // This return has to stay below the hooks, because React needs the same hooks in the same order
  // on each render.
  if (picks.length === 0) return null
  const names = repoDisplayNames(matches.map(({ repo }) => repo))
  const repositories: KnownRepositories = {
    state: {
      repos: matches.map(({ remotes, repo: { id, path } }) => ({ id, path, remotes })),
      reposLoading: isLoading,
      hasCodeHostingProvider,
    },
    nameOf: (repoId) => names.get(repoId) ?? '',
  }
  return (
    <div role="group" aria-label={t('taskDetail.addDialog.provider.picked')} className={styles.picked}>
      {picks.map((pick) => {
        // A pick without a candidate shows only its title and gets no place picker, as
        // `placeOptions` has nothing to work from.
        const { candidate, key, link, title } = pick
        const Icon = linkIcons[link.kind ?? 'url']
        return (
          <SegmentedChip key={key}>
            <ChipLabel title={title}>
              <Icon aria-hidden />
              {candidate ? `${shortReference(candidate.identifier)} ${title}` : title}
            </ChipLabel>
            {candidate && (
              <PlacePicker
                title={title}
                options={placeOptions(candidate, repositories)}
                pick={pick}
                onChange={onChange}
              />
            )}
            <ChipRemoveButton
              aria-label={t('taskDetail.addDialog.provider.unpick', { name: title })}
              onClick={() => onRemove(key)}
            />
          </SegmentedChip>
        )
      })}
    </div>
  )
}

interface PlacePickerProps {
  title: string
  options: readonly PlaceOption[]
  pick: Pick
  onChange: (pick: Pick) => void
}

function PlacePicker({ title, options, pick, onChange }: PlacePickerProps) {
  const t = useTranslation()
  if (options.length === 0) return null
  // An option that names a repository is labelled by it. Without one, the label tells the
  // strategy: the pull request's own branch or a new worktree, and the menu adds the target as a
  // description.
  const labelOf = ({ place: { value }, repo }: PlaceOption): string => {
    if (repo) return t('taskDetail.addDialog.provider.worktreeIn', { name: repo.name })
    return value.strategy === 'pr-branch'
      ? t('taskDetail.addDialog.provider.worktreeHead', { branch: value.branch ?? '' })
      : t('taskDetail.addDialog.provider.worktreeNew')
  }
  const { place } = pick
  // Compares by identity value and not by reference, since the options are rebuilt on each render.
  // If nothing matches, the chip reads as no worktree.
  const current = place && options.find((option) => placeIdentity(option.place) === placeIdentity(place))
  const label = t('taskDetail.addDialog.provider.worktree', { name: title })
  const name = current ? labelOf(current) : t('taskDetail.addDialog.provider.worktreeNone')
  return (
    <SimpleDropdownPicker
      label={label}
      items={[
        { value: none, name: t('taskDetail.addDialog.provider.worktreeNone') },
        ...options.map((option) => ({
          value: option.key,
          name: labelOf(option),
          description: option.repo ? undefined : targetName(option),
        })),
      ]}
      value={current?.key ?? none}
      onValueChange={(key) => {
        // Takes `place` out before the new one is set. Choosing `none` finds no option, so the
        // pick goes up without a `place` property at all, and its other fields are kept.
        const { place: _before, ...plain } = pick
        const chosen = options.find((option) => option.key === key)
        onChange(chosen ? { ...plain, place: chosen.place } : plain)
      }}
    >
      <ChipButton chevron aria-label={`${label}: ${name}`}>
        <GitBranch aria-hidden />
        {name}
      </ChipButton>
    </SimpleDropdownPicker>
  )
}

/** The repository in which the worktree will be, or the address that it is cloned from first. */
const targetName = ({ place: { target } }: PlaceOption): string =>
  target.kind === 'local' ? target.repo.name : target.cloneUrl
