/*
 * Draws two filter chips for lists of pull requests: one switches between open and closed items,
 * the other narrows the list to repositories from several hosts. Neither keeps state of its own:
 * each shows the value it is given and hands the complete next value to `onChange`. Repositories
 * are compared by `hostedRepositoryKey`, while their labels are only for display and may be equal
 * on two hosts.
 */
import { FolderGit2 } from 'lucide-react'
import { providerNames } from '#common/providers/provider-ids.ts'
import { ChipButton, SegmentedChip } from '#ui/components/chips/segmented-chip.tsx'
import { SimpleDropdownPicker } from '#ui/components/menus/simple-dropdown-picker.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { hostedRepositoryKey, type HostedRepository } from '../scope/list-repositories.ts'
import { repositoryLabel } from '../scope/repo-scope.ts'
import type { OpenOrClosed } from '../search/text-search.ts'
import { FilterChip, SearchableMenu } from './filter-menu.tsx'

interface StateFilterProps {
  state: OpenOrClosed
  onChange: (state: OpenOrClosed) => void
}

/** Whether a list of pull requests holds open or closed ones. */
export function StateFilter({ state, onChange }: StateFilterProps) {
  const t = useTranslation()
  const label = t('taskDetail.addDialog.phone.provider.filterState')
  const items = [
    { value: 'open' as const, name: t('launcher.explorer.state.open') },
    {
      value: 'closed' as const,
      name: t('launcher.explorer.state.closed'),
      description: t('taskDetail.addDialog.provider.closedHint'),
    },
  ]
  const name = t(`launcher.explorer.state.${state}`)
  return (
    <SegmentedChip>
      <SimpleDropdownPicker label={label} items={items} value={state} onValueChange={onChange}>
        <ChipButton chevron aria-label={`${label}: ${name}`}>
          {name}
        </ChipButton>
      </SimpleDropdownPicker>
    </SegmentedChip>
  )
}

interface ListRepositoryFilterProps {
  offered: readonly HostedRepository[]
  picked: readonly HostedRepository[]
  onChange: (picked: readonly HostedRepository[]) => void
}

/** The repositories, of whichever hosts, whose items are listed. */
export function ListRepositoryFilter({ offered, picked, onChange }: ListRepositoryFilterProps) {
  const t = useTranslation()
  const label = t('taskDetail.addDialog.phone.provider.filterRepos')
  const pickedKeys = new Set(picked.map(hostedRepositoryKey))
  // Picked repositories come first and stay in the menu even if they are not offered. For a key in
  // both arrays, the `Map` keeps the position of the picked entry but the object of the offered
  // one.
  const repositories = [...new Map([...picked, ...offered].map((each) => [hostedRepositoryKey(each), each]))]
  // Counts how many entries share a label, so that `nameOf` adds the host only where it is needed.
  // If two hosts both have `web/app`, both entries get the suffix. Picked repositories are part of
  // the groups, so the lookup in `nameOf` finds a group for them too.
  const hosts = Map.groupBy(repositories, ([, each]) => repositoryLabel(each))
  const nameOf = (each: HostedRepository) => {
    const name = repositoryLabel(each)
    return hosts.get(name)!.length > 1 ? `${name} · ${providerNames[each.providerId]}` : name
  }
  const [first, ...others] = picked
  const value =
    others.length > 0
      ? t('launcher.explorer.repos.countLabel', { count: picked.length })
      : first
        ? nameOf(first)
        : t('taskDetail.addDialog.provider.anyRepo')
  return (
    <FilterChip label={label} value={value} icon={<FolderGit2 aria-hidden size={12} />}>
      <SearchableMenu
        label={label}
        placeholder={t('launcher.explorer.repos.search')}
        options={[
          {
            key: 'any',
            label: t('taskDetail.addDialog.provider.anyRepo'),
            checked: picked.length === 0,
            onSelect: () => onChange([]),
          },
          ...repositories.map(([key, each]) => ({
            key,
            label: nameOf(each),
            checked: pickedKeys.has(key),
            capped: true,
            // Removes by key and not by object, since the picked object may be another instance
            // than the offered one. A new pick goes to the end.
            onSelect: () =>
              onChange(
                pickedKeys.has(key) ? picked.filter((other) => hostedRepositoryKey(other) !== key) : [...picked, each],
              ),
          })),
        ]}
      />
    </FilterChip>
  )
}
