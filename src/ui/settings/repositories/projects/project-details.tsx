/*
 * Holds the two project pages, one that creates a project and one that edits or deletes it,
 * together with the member switch that both use. The new page collects everything in local state
 * and sends it in one request. The details page has no such draft of the whole: it finds its
 * project in the shared project list, and the name and each membership are saved on their own. A
 * membership row therefore has to reconcile three things, namely what is stored, what the person
 * asked for and how the write went.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useId, useMemo, useState } from 'react'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Switch } from '#ui/components/inputs/switch.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { SaveIndicator } from '#ui/components/save-status/save-indicator.tsx'
import { useSaveStatus } from '#ui/components/save-status/use-save-status.ts'
import { settingsTextStyles } from '#ui/components/settings/setting-field.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { Subpage } from '#ui/components/settings/subpage.tsx'
import { FailedRead } from '#ui/settings/frame/failed-read.tsx'
import { Gone } from '../card/gone.tsx'
import { SaveField } from '../card/save-field.tsx'
import styles from '../repositories.module.css'
import { projectsQuery } from './projects-query.ts'

interface NewProjectProps {
  onBack: () => void
  onCreated: (id: string) => void
}

/**
 * Both the form and the `save` given to the page send the same request. Only the form remembers
 * the new id and so leads on to `onCreated`; `save` just answers whether it worked.
 */
export function NewProject({ onBack, onCreated }: NewProjectProps) {
  const t = useTranslation()
  const id = useId()
  const { app } = useBackendClient()
  const [name, setName] = useState('')
  // Ids stand in the order in which they were switched on. Switching on A and B and then A off
  // leaves only B.
  const [repoIds, setRepoIds] = useState<readonly string[]>([])
  const { data: repos = [] } = useRepositoryList()
  // Failures are reported here once for both callers, which is why each of them swallows the
  // rejection without a message of its own.
  const { mutateAsync, isPending, isSuccess } = useMutation({
    mutationFn: () => app.createProject(name.trim(), [...repoIds]),
    onError: (error) => reportTaskFailure('settings.projects.createFailed', error),
  })
  // The name alone decides whether the project can be created; a project without repositories is
  // allowed. Blanks do not count as a name, and the request trims them too.
  const isReady = name.trim() !== ''
  // The page can only be left once it holds no edits.
  const [createdId, setCreatedId] = useState<string>()
  // Calls the latest `onCreated` without making it a dependency, so a new callback from the parent
  // does not run the effect again for the same id.
  const show = useEffectEvent(onCreated)
  // Leaving from an effect lets a render with the finished mutation come first, in which `dirty`
  // is false. A direct call in the submit handler would come before that render.
  useEffect(() => {
    if (createdId !== undefined) show(createdId)
  }, [createdId])
  const names = useMemo(() => repoDisplayNames(repos), [repos])
  return (
    <Subpage
      title={t('settings.projects.new')}
      ancestors={[{ label: t('settings.page.repositories'), onSelect: onBack }]}
      dirty={!isSuccess && (isReady || repoIds.length > 0)}
      save={
        isReady
          ? () =>
              mutateAsync().then(
                () => true,
                () => false,
              )
          : null
      }
    >
      <form
        className={styles.form}
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault()
          if (!isReady) return
          // The empty second handler keeps a failed request, already reported by `onError`, from
          // becoming an unhandled rejection.
          mutateAsync().then(
            (project) => setCreatedId(project.id),
            () => {},
          )
        }}
      >
        <Field label={t('settings.projects.name')} htmlFor={id}>
          {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- the person came to write it */}
          <Input id={id} autoFocus value={name} onChange={({ target }) => setName(target.value)} />
        </Field>
        <SettingsSection id="members" title={t('settings.projects.members')}>
          {repos.map((repo) => (
            <MemberSwitch
              key={repo.id}
              repo={repo}
              name={names.get(repo.id) ?? repo.name}
              checked={repoIds.includes(repo.id)}
              onToggle={(member) =>
                setRepoIds(member ? [...repoIds, repo.id] : repoIds.filter((each) => each !== repo.id))
              }
            />
          ))}
        </SettingsSection>
        <div className={styles.formActions}>
          <Button type="submit" variant="primary" disabled={!isReady} loading={isPending}>
            {t('settings.projects.create')}
          </Button>
        </div>
      </form>
    </Subpage>
  )
}

/**
 * Shows one project out of the full list, so a renamed or changed project appears here as soon as
 * the cached list has it.
 */
export function ProjectDetails({ projectId, onBack }: { projectId: string; onBack: () => void }) {
  const t = useTranslation()
  const { app } = useBackendClient()
  const { data: projects, error, refetch } = useQuery(projectsQuery(useBackendClient()))
  const { data: repos = [] } = useRepositoryList()
  const [isAsking, setAsking] = useState(false)
  // Success leaves the page through `onBack`, so only a failure has to close the dialog.
  const { mutate: remove, isPending } = useMutation({
    mutationFn: () => app.deleteProject(projectId),
    onSuccess: onBack,
    onError(failure) {
      setAsking(false)
      reportTaskFailure('settings.projects.deleteFailed', failure)
    },
  })
  // Undefined in two cases, a list that has not arrived and a list without this id. The checks
  // below tell them apart by looking at `projects` as well.
  const project = projects?.find(({ id }) => id === projectId)
  // An error counts only while there is no list. If a later refetch fails, the page stays up with
  // the data it has, and text being typed is not lost to an error screen.
  if (error && !projects) return <FailedRead error={error} retry={refetch} />
  // The list has arrived without this project, for example after it was deleted elsewhere. `look`
  // reads the list again.
  if (projects && !project) return <Gone look={refetch} onBack={onBack} />
  if (!project) return <LoadingStatus label={t('common.loading')} />
  const names = repoDisplayNames(repos)
  return (
    <Subpage title={project.name} ancestors={[{ label: t('settings.page.repositories'), onSelect: onBack }]}>
      <SettingsSection id="project" title={t('repo.card.about')}>
        <SaveField
          label={t('settings.projects.name')}
          value={project.name}
          check={(text) => (text ? undefined : t('repo.card.nameMissing'))}
          save={(name) => app.updateProject(projectId, { name })}
        />
      </SettingsSection>
      <SettingsSection id="members" title={t('settings.projects.members')}>
        {repos.map((repo) => (
          <ProjectMemberRow
            key={repo.id}
            repo={repo}
            name={names.get(repo.id) ?? repo.name}
            stored={project.repos.some(({ id }) => id === repo.id)}
            lateLabel={t('saveStatus.recordField', { record: project.name, field: names.get(repo.id) ?? repo.name })}
            onToggle={(member) => app.setProjectRepoMembership(projectId, repo.id, member)}
          />
        ))}
      </SettingsSection>
      <div className={styles.formActions}>
        <Button variant="destructive" onClick={() => setAsking(true)}>
          {t('settings.projects.deleteProject')}
        </Button>
      </div>
      <ConfirmDialog
        open={isAsking}
        destructive
        pending={isPending}
        title={t('settings.projects.deleteProjectQuestion')}
        description={
          <>
            {t('settings.projects.deleteBodyPrefix')} <strong>{project.name}</strong>
            {t('settings.projects.deleteBodySuffix')}
            <br />
            {t('settings.projects.deleteBodyNote')}
          </>
        }
        warning={t('common.cantUndo')}
        confirmLabel={t('settings.projects.deleteProject')}
        onConfirm={() => remove()}
        onClose={() => setAsking(false)}
      />
    </Subpage>
  )
}

/**
 * The switch is fully controlled: it shows `checked` and reports the wanted state, but keeps none
 * itself.
 */
interface MemberSwitchProps {
  repo: RepoRecord
  name: string
  checked: boolean
  /**
   * Left out where a toggle only changes a draft, as on the page for a new project; no indicator
   * is drawn then.
   */
  status?: Parameters<typeof SaveIndicator>[0]['status']
  onToggle: (member: boolean) => void
}

/**
 * The element id is built from the repository id, which ties the label to its switch and must stay
 * unique on the page.
 */
function MemberSwitch({ repo: { id, path }, name, checked, status, onToggle }: MemberSwitchProps) {
  return (
    <div className={styles.switchRow}>
      <div>
        <label htmlFor={`member-${id}`} className={settingsTextStyles.label}>
          {name}
        </label>
        <p className={settingsTextStyles.help}>{path}</p>
      </div>
      {status && <SaveIndicator status={status} label={name} />}
      <Switch id={`member-${id}`} aria-label={name} checked={checked} onCheckedChange={onToggle} />
    </div>
  )
}

interface ProjectMemberRowProps {
  repo: RepoRecord
  name: string
  /**
   * Membership according to the cached project list, not according to the last click.
   */
  stored: boolean
  /** For a write that fails after the page was left. */
  lateLabel: string
  onToggle: (member: boolean) => Promise<unknown>
}

/** A failed write shows until the stored list says what the person wanted. */
function ProjectMemberRow({ repo, name, stored, lateLabel, onToggle }: ProjectMemberRowProps) {
  // The state last asked for, or null when no request is waiting for the stored list to catch up.
  const [wanted, setWanted] = useState<boolean | null>(null)
  const { run, status, reset } = useSaveStatus(onToggle, { label: lateLabel })
  // The value of `stored` at the previous render, kept to notice when the list changes.
  const [last, setLast] = useState(stored)
  // Setting state during render makes React render this row again before it goes on to the
  // children, so no outdated switch is painted. The comparison is needed to end the loop, since
  // the second pass finds both values equal.
  if (last !== stored) {
    setLast(stored)
    // Only agreement clears the wish. If `stored` is false and the person switches on, `wanted` is
    // true until the list says true; any other change leaves it standing.
    if (wanted === stored) setWanted(null)
  }
  // A failed write whose wish was met after all. Say the request fails but a later list shows the
  // member: `wanted` is null by then, and the failure is hidden. The switch shows `stored` after
  // any failure, so it never claims a state that was not saved.
  const isSettled = status.state === 'failed' && wanted === null
  return (
    <MemberSwitch
      repo={repo}
      name={name}
      checked={status.state === 'failed' ? stored : (wanted ?? stored)}
      status={isSettled ? { state: 'idle' } : status}
      onToggle={(member) => {
        reset()
        // Moves the switch without waiting for the write or for a new list.
        setWanted(member)
        void run(member)
      }}
    />
  )
}
