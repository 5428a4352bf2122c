/*
 * Offers the choice of whose items are listed, as a chip with a dropdown. The scopes on offer
 * depend on the kind of item and on whether a single tracker is listed, and the hint for the
 * widest scope also depends on how that tracker is narrowed. The chosen scope belongs to the
 * parent, which gets each change through `onChange`.
 */
import { isGitHostProvider, isJiraProvider } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { ChipButton, SegmentedChip } from '#ui/components/chips/segmented-chip.tsx'
import { SimpleDropdownPicker } from '#ui/components/menus/simple-dropdown-picker.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TrackerNarrowing } from '../scope/tracker-projects.ts'
import type { ItemScope } from '../search/use-item-list.ts'
import { useExplorerPanel } from './panel-context.ts'

interface IssueScopeFilterProps {
  scope: ItemScope
  onChange: (scope: ItemScope) => void
  /** When it is the only one that is listed. */
  tracker: ProviderSummary | undefined
  /**
   * Only read to word the hint; this filter never changes it.
   */
  narrowing: TrackerNarrowing
}

/**
 * Picks the hint that matches what "all" covers for the tracker. Jira is told apart by whether a
 * project is picked, and whatever isn't Linear gets the general hint, as does a missing tracker.
 * For Linear the project goes before the team: with both picked, the project hint is shown.
 */
function allHintOf(tracker: ProviderSummary | undefined, narrowing: TrackerNarrowing) {
  if (tracker && isJiraProvider(tracker.id)) {
    return narrowing.jiraProjectPicked
      ? 'taskDetail.addDialog.provider.issuesScopeAllJiraProjectHint'
      : 'taskDetail.addDialog.provider.issuesScopeAllJiraNoProjectHint'
  }
  if (tracker?.id !== 'linear') return 'taskDetail.addDialog.provider.issuesScopeAllHint'
  if (narrowing.linearProjectPicked) return 'taskDetail.addDialog.provider.issuesScopeAllLinearProjectHint'
  return narrowing.linearTeamPicked
    ? 'taskDetail.addDialog.provider.issuesScopeAllLinearTeamHint'
    : 'taskDetail.addDialog.provider.issuesScopeAllLinearHint'
}

/** Chooses whose items are listed. */
export function IssueScopeFilter({ scope, onChange, tracker, narrowing }: IssueScopeFilterProps) {
  const t = useTranslation()
  const { kind } = useExplorerPanel()
  const label = t('taskDetail.addDialog.provider.issuesScope')
  // "Repos" is left out for a lone tracker that isn't a git host, since it has no repositories to
  // list from. Without a lone tracker it stays. The `as const` values keep the type of the items
  // to the scopes that `onChange` takes.
  const items = [
    {
      value: 'mine' as const,
      name: t('taskDetail.addDialog.provider.issuesScopeMine'),
      description: t('taskDetail.addDialog.provider.issuesScopeMineHint'),
    },
    ...(tracker && !isGitHostProvider(tracker.id)
      ? []
      : [
          {
            value: 'repos' as const,
            name: t('taskDetail.addDialog.provider.issuesScopeRepos'),
            description: t('taskDetail.addDialog.provider.issuesScopeReposHint'),
          },
        ]),
    // Nobody reads through all pull requests of all hosts.
    ...(kind === 'issue'
      ? [
          {
            value: 'all' as const,
            name: t('taskDetail.addDialog.provider.issuesScopeAll'),
            description: t(allHintOf(tracker, narrowing)),
          },
        ]
      : []),
  ]
  // A scope that isn't among the items, such as 'all' for pull requests, gives an empty name.
  const name = items.find(({ value }) => value === scope)?.name ?? ''
  return (
    <SegmentedChip>
      <SimpleDropdownPicker label={label} items={items} value={scope} onValueChange={onChange}>
        <ChipButton chevron aria-label={`${label}: ${name}`}>
          {name}
        </ChipButton>
      </SimpleDropdownPicker>
    </SegmentedChip>
  )
}
