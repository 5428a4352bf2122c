/*
 * Loads a repository and its run commands, then shows a card on which its name, description,
 * branch prefix, trust and commands can be edited. `RepoDetails` settles the missing, failed and
 * loading cases, so `RepoCard` always starts with a record and a command list. The single fields
 * save themselves through `updateRepo`, whereas the commands share one draft whose dirty state and
 * save go to the `Subpage`. Inspection, remotes and providers only add facts to the card and may
 * arrive later.
 */
import { useQuery } from '@tanstack/react-query'
import { useId, useMemo, useState } from 'react'
import { findHostedRepository } from '#common/providers/addresses/host-pages.ts'
import type { RepoFacts, RepoPatch, RepoRecord } from '#common/repositories/catalog.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { RepoCommand } from '#common/repositories/commands.ts'
import { isBranchPrefix } from '#contract/settings/texts.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useUnsavedWork } from '#ui/foundation/helpers/use-unsaved-work.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import { catalogRemotesQuery } from '#ui/providers/data/repository-matches.ts'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useWhenGone } from '#ui/foundation/helpers/use-when-gone.ts'
import { Subpage } from '#ui/components/settings/subpage.tsx'
import { FailedRead } from '#ui/settings/frame/failed-read.tsx'
import { repoCommandsQuery } from '#ui/work/menus/run-commands.ts'
import styles from '../repositories.module.css'
import { CommandsEditor, useCommandsDraft } from './commands-editor.tsx'
import { RepoDescriptionField } from './description-field.tsx'
import { RepoFactsLine } from './facts-line.tsx'
import { Gone } from './gone.tsx'
import { PathRow } from './path-row.tsx'
import { SaveField } from './save-field.tsx'
import { ownPrefixOf } from '../add/add-repository.ts'
import { RepoTrustRow } from './trust-row.tsx'

interface RepoDetailsProps {
  repoId: string
  /** The command that the person came to edit. */
  focusCommand: string | undefined
  onBack: () => void
}

/** Everything that a person may say of a repository. */
export function RepoDetails({ repoId, focusCommand, onBack }: RepoDetailsProps) {
  const t = useTranslation()
  const client = useBackendClient()
  const { data: repos, refetch } = useRepositoryList()
  const { data: commands, error, refetch: readCommands } = useQuery(repoCommandsQuery(client, repoId))
  const repo = repos?.find(({ id }) => id === repoId)
  // Comes before the error check, so a repository missing from the list leads back even when its
  // commands couldn't be read.
  if (repos && !repo) return <Gone look={refetch} onBack={onBack} />
  // What is being written on the card outlives a later read that fails.
  if (error && !commands) return <FailedRead error={error} retry={readCommands} />
  // Mounting the card only now matters to `useCommandsDraft`, which is given the loaded commands
  // from its first render.
  if (!repo || !commands) return <LoadingStatus label={t('common.loading')} />
  return <RepoCard repo={repo} commands={commands} focusCommand={focusCommand} onBack={onBack} />
}

interface RepoCardProps extends Omit<RepoDetailsProps, 'repoId'> {
  repo: RepoRecord
  commands: readonly RepoCommand[]
}

function RepoCard({ repo, commands, focusCommand, onBack }: RepoCardProps) {
  const t = useTranslation()
  const { app } = useBackendClient()
  const { id, path, name, customName, branchPrefix, trusted, trustedVia } = repo
  const { data: repos = [] } = useRepositoryList()
  // Display names are worked out over the whole list; the plain name serves while the list has no
  // entry for this id.
  const title = repoDisplayNames(repos).get(id) ?? name
  // Shared by the fields below, each of which patches only its own property. A custom name that is
  // empty or equal to `name` is stored as null: for `api`, typing `api` clears it.
  const save = (patch: RepoPatch) => app.updateRepo(id, patch)
  const { data: inspection } = useQuery({
    queryKey: queryKeys.repoSource(path),
    // Passes on the query's signal, so a cancelled query also aborts the backend call.
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).inspectRepoSource(path),
  })
  // Stays undefined until a local inspection has arrived. The card then leaves out the facts line
  // and the description has no found text to fall back on.
  const facts = inspection?.kind === 'local' ? inspection.facts : undefined
  const { data: remotes } = useQuery(catalogRemotesQuery(useBackendClient()))
  const { data: providers } = useProvidersQuery()
  // The empty lists are made inside the callback, so they don't change the dependencies while data
  // is missing.
  const hosted = useMemo(
    () => findHostedRepository(remotes?.find(({ repoId }) => repoId === id)?.remotes ?? [], providers ?? []),
    [remotes, providers, id],
  )
  const { value } = useAppSetting('tasks.branchPrefix')
  // The setting's value isn't known to be a string, so anything else counts as no prefix. The
  // field shows this value while the repository has none of its own.
  const globalPrefix = typeof value === 'string' ? value : ''
  const draft = useCommandsDraft(id, commands, focusCommand)
  return (
    <Subpage
      title={title}
      ancestors={[{ label: t('settings.page.repositories'), onSelect: onBack }]}
      dirty={draft.isDirty}
      save={draft.save}
    >
      <SettingsSection id="repository" title={t('repo.card.about')}>
        <PathRow path={path} kind="repo" />
        {facts && <RepoFactsLine facts={facts} webUrl={hosted?.webUrl ?? null} />}
        <SaveField
          label={t('repo.card.name')}
          value={customName ?? ''}
          placeholder={name}
          save={(text) => save({ customName: text && text !== name ? text : null })}
        />
        <Description repo={repo} found={facts} save={save} />
        <SaveField
          label={t('settings.branchPrefix.label')}
          value={branchPrefix ?? globalPrefix}
          help={t('repo.card.branchPrefixHelp')}
          check={(text) => (text === '' || isBranchPrefix(text) ? undefined : t('repo.card.branchPrefixInvalid'))}
          save={async (text) => {
            // An empty prefix can't collide with a branch, so the backend isn't asked. Invalid
            // texts don't get here, as `check` stops them first.
            const [match] = text ? await app.checkBranchPrefix(text, id) : []
            // Throwing rejects the save before `updateRepo` is called, so the stored prefix stays
            // as it was.
            if (match) throw new Error(t('repo.card.branchPrefixInWay', { branch: match.branch }))
            return save({ branchPrefix: ownPrefixOf(text, globalPrefix) })
          }}
        />
        <RepoTrustRow trusted={trusted} via={trustedVia} record={title} write={(next) => save({ trusted: next })} />
      </SettingsSection>
      <SettingsSection
        id="repository-commands"
        title={t('runCommand.listTitle')}
        description={t('runCommand.listHelp', { folder: '{{repo}}' })}
      >
        <div className={styles.editor}>
          <CommandsEditor draft={draft} />
        </div>
      </SettingsSection>
    </Subpage>
  )
}

type SaveRepo = (patch: RepoPatch) => Promise<unknown>

interface DescriptionProps {
  repo: RepoRecord
  /** What the repository says of itself. */
  found: RepoFacts | undefined
  save: SaveRepo
}

function Description({ repo: { description }, found, save }: DescriptionProps) {
  const id = useId()
  // Null means that nothing is being written and the stored or found text shows. An empty string
  // is a real draft: the person has cleared the field.
  const [draft, setDraft] = useState<string | null>(null)
  // A stored description wins over what the repository says of itself. If both are equal, the
  // field doesn't count as edited.
  const own = found?.description ?? null
  const text = description ?? own ?? ''
  const finish = () => {
    // Without a change there is nothing to write; a draft typed back to the shown text is simply
    // dropped.
    if (draft === null || draft === text) return setDraft(null)
    // A draft of only spaces is stored as null, which lets the repository's own text show again.
    // If the save fails, the draft stays in the field and the failure is reported.
    save({ description: draft.trim() || null }).then(
      // The person may have gone on writing.
      () => setDraft((now) => (now === draft ? null : now)),
      (err: Error) => reportTaskFailure('repo.card.saveFailed', err),
    )
  }
  // The same `finish` as on blur, so a pending draft is also saved when `useWhenGone` calls it.
  useWhenGone(finish)
  const isUnsaved = draft !== null && draft !== text
  useUnsavedWork(isUnsaved)
  return (
    <RepoDescriptionField
      id={id}
      value={draft ?? text}
      touched={draft !== null || (description !== null && description !== own)}
      origin={found?.descriptionOrigin ?? null}
      onChange={setDraft}
      onBlur={finish}
      onKeyDown={(event) => {
        // While an input method is composing, Escape belongs to it and must not discard the draft.
        // Without a draft the key passes on to whatever surrounds the field.
        if (event.key !== 'Escape' || draft === null || event.nativeEvent.isComposing) return
        // Keeps this Escape from also acting further up, since it has already been used to drop
        // the draft.
        event.stopPropagation()
        // A blur that follows finds null and saves nothing.
        setDraft(null)
      }}
    />
  )
}
