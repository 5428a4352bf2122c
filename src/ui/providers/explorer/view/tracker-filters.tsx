/*
 * Narrows what is listed from Jira and Linear by project or team. The filters hold no selection
 * themselves: they read it from `narrowing` and send a complete new one through `onChange`. A
 * picker appears once its catalogue has entries, and a status line beside it covers loading and
 * failure, with a retry. Jira has a single choice that replaces the whole narrowing, whereas
 * Linear's team and project are chosen independently and each must preserve the other.
 */
import { useMutation } from '@tanstack/react-query'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { ListAnswer } from '#common/providers/read-answers.ts'
import { ChipButton, SegmentedChip } from '#ui/components/chips/segmented-chip.tsx'
import { SimpleDropdownPicker, type PickerItem } from '#ui/components/menus/simple-dropdown-picker.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useIsProviderChanging } from '#ui/providers/data/connections/mutation-key.ts'
import { useLinearProjects, useProviderProjects } from '#ui/providers/data/lists/catalogues.ts'
import {
  jiraProjectChoices,
  jiraProjectLabel,
  linearProjectDescription,
  noNarrowing,
  pickedJiraProject,
  type TrackerNarrowing,
} from '../scope/tracker-projects.ts'
import styles from './explorer.module.css'

interface NarrowingProps {
  narrowing: TrackerNarrowing
  onChange: (narrowing: TrackerNarrowing) => void
}

/** No project's key is empty. */
const everything = ''

export function JiraProjectFilter({ provider, narrowing, onChange }: NarrowingProps & { provider: ProviderSummary }) {
  const t = useTranslation()
  const projects = useProviderProjects({ providerId: provider.id })
  // Read from the narrowing and also handed to `jiraProjectChoices`, so the choices are worked out
  // with the current project in view.
  const current = pickedJiraProject(narrowing)
  const choices = jiraProjectChoices(projects.data?.projects ?? [], t.locale, current)
  return (
    <>
      {choices.length > 0 && (
        <TrackerPicker
          label={t('taskDetail.addDialog.provider.jiraProject')}
          value={current?.key ?? everything}
          items={[
            { value: everything, name: t('taskDetail.addDialog.provider.allJiraProjects') },
            ...choices.map((choice) => ({ value: choice.key, name: jiraProjectLabel(choice, choices) })),
          ]}
          onChange={(key) => {
            const choice = choices.find((each) => each.key === key)
            // Picking the current project again must do nothing, because the call below starts
            // from `noNarrowing` and would reset the rest. This also covers "all projects" picked
            // twice, where both sides are undefined.
            if (choice?.key === current?.key) return
            const { key: _key, ...filter } = choice ?? { key: everything }
            onChange({ ...noNarrowing, filter, jiraProjectPicked: choice !== undefined })
          }}
        />
      )}
      <CatalogueLine
        providerId={provider.id}
        read={projects}
        isEmpty={choices.length === 0}
        loading={t('taskDetail.addDialog.provider.loadingProjects')}
        failed={t('taskDetail.addDialog.provider.projectsLoadFailed')}
      />
    </>
  )
}

export function LinearFilter({ narrowing, onChange }: NarrowingProps) {
  const t = useTranslation()
  const teams = useProviderProjects({ providerId: 'linear' })
  const projects = useLinearProjects()
  const [teamList, projectList] = [teams.data?.projects ?? [], projects.data?.projects ?? []]
  // Splits the filter into a project half and a team half. Each picker rewrites its own half and
  // spreads the other back in, so changing the team doesn't lose the project, and the reverse.
  const { linearProjectIds, ...ofTeam } = narrowing.filter
  const ofProject = linearProjectIds && { linearProjectIds }
  return (
    <>
      {teamList.length > 0 && (
        <TrackerPicker
          label={t('taskDetail.addDialog.provider.linearTeam')}
          value={ofTeam.project ?? everything}
          items={[
            { value: everything, name: t('taskDetail.addDialog.provider.allLinearTeams') },
            ...teamList.map(({ name, project }) => ({ value: project, name })),
          ]}
          onChange={(key) => {
            const team = teamList.find(({ project }) => project === key)
            // With project `p1` picked, choosing a team gives `linearProjectIds: ['p1']` plus the
            // team's `org` and `project`. Going back to all teams finds no team and leaves only
            // `linearProjectIds`.
            const filter = { ...ofProject, ...(team && { org: team.org, project: team.project }) }
            onChange({ ...narrowing, filter, linearTeamPicked: team !== undefined })
          }}
        />
      )}
      {projectList.length > 0 && (
        <TrackerPicker
          label={t('taskDetail.addDialog.provider.linearProject')}
          value={linearProjectIds?.[0] ?? everything}
          items={[
            { value: everything, name: t('taskDetail.addDialog.provider.allLinearProjects') },
            ...projectList.map((project) => ({
              value: project.id,
              name: project.name,
              description: linearProjectDescription(project, projectList),
            })),
          ]}
          onChange={(id) =>
            onChange({
              ...narrowing,
              filter: { ...ofTeam, ...(id !== everything && { linearProjectIds: [id] }) },
              linearProjectPicked: id !== everything,
            })
          }
        />
      )}
      <CatalogueLine
        providerId="linear"
        read={teams}
        isEmpty={teamList.length === 0}
        loading={t('taskDetail.addDialog.provider.loadingTeams')}
        failed={t('taskDetail.addDialog.provider.teamsLoadFailed')}
      />
      <CatalogueLine
        providerId="linear"
        read={projects}
        isEmpty={projectList.length === 0}
        loading={t('taskDetail.addDialog.provider.loadingProjects')}
        failed={t('taskDetail.addDialog.provider.linearProjectsLoadFailed')}
      />
    </>
  )
}

interface TrackerPickerProps {
  label: string
  items: readonly PickerItem<string>[]
  value: string
  onChange: (value: string) => void
}

function TrackerPicker({ label, items, value, onChange }: TrackerPickerProps) {
  // A value without an item, such as a selection that the loaded catalogue doesn't contain, shows
  // the picker's label instead of a name.
  const name = items.find((item) => item.value === value)?.name ?? label
  return (
    <SegmentedChip>
      <SimpleDropdownPicker label={label} items={items} value={value} onValueChange={onChange}>
        <ChipButton chevron aria-label={`${label}: ${name}`}>
          {name}
        </ChipButton>
      </SimpleDropdownPicker>
    </SegmentedChip>
  )
}

interface CatalogueLineProps {
  providerId: ProviderId
  /**
   * The part of a catalogue query that the line needs. `refetch` reads the list again after a
   * retry.
   */
  read: { data: ListAnswer | undefined; isError: boolean; isLoading: boolean; refetch: () => Promise<unknown> }
  isEmpty: boolean
  loading: string
  failed: string
}

/** Says why there is nothing to choose from. */
function CatalogueLine({ providerId, read, isEmpty, loading, failed }: CatalogueLineProps) {
  const t = useTranslation()
  const { provider } = useBackendClient()
  const isChanging = useIsProviderChanging()
  // A retry first has the backend refresh its projects and then reads the list again, whether or
  // not the refresh succeeded. Returning the promise of `refetch` keeps the button in its loading
  // state until the new list is there.
  const { isPending, mutate } = useMutation({
    mutationFn: () => provider.refreshProviderProjects(providerId),
    onSettled: () => read.refetch(),
  })
  // An answer can arrive and still report that fetching failed. That counts as a failure only if
  // there is nothing to choose from: with three entries and `fetchFailed`, the picker is shown and
  // this line stays away. An error of the query itself counts in any case.
  const hasFailed = read.isError || (read.data?.fetchFailed === true && isEmpty)
  // A list that loaded without failure shows nothing here, even if it is empty.
  if (!read.isLoading && !hasFailed) return null
  return (
    <span role="status" className={styles.catalogueLine}>
      {read.isLoading ? loading : failed}
      {hasFailed && (
        <Button size="xs" variant="quiet" disabled={isChanging} loading={isPending} onClick={() => mutate()}>
          {t('agent.retry')}
        </Button>
      )}
    </span>
  )
}
