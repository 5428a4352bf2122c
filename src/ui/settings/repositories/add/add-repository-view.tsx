/*
 * Holds the form that adds a repository. A single reducer state decides which fields are shown,
 * and what the person does reaches it as events through `send`. A typed source goes to
 * 'resolving', where an effect asks the backend about it and answers with 'resolved'; that opens a
 * card to fill in or returns to the source with an error. Submitting a card or a new folder goes
 * to the backend and ends in `onAdded`, or in 'submit-failed', which brings the fields back. A
 * clone that isn't known yet is the exception: the view reports null first and the work goes on
 * behind a toast.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { FolderOpen } from 'lucide-react'
import { useEffect, useEffectEvent, useId, useReducer, useState } from 'react'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { useDirectoryPicker } from '#ui/components/directory-picker/use-directory-picker.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useIsMounted } from '#ui/foundation/helpers/use-is-mounted.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { cloneOrAdoptRepository } from '#ui/providers/data/clone-repository.ts'
import { Subpage } from '#ui/components/settings/subpage.tsx'
import { RepoDescriptionField } from '../card/description-field.tsx'
import { RepoFactsLine } from '../card/facts-line.tsx'
import { PathRow } from '../card/path-row.tsx'
import styles from '../repositories.module.css'
import {
  addRepositoryReducer,
  canSubmitAddRepository,
  cloneTargetNotice,
  emptySource,
  ownPrefixOf,
  prefixProblem,
  type AddRepositoryEvent,
  type AddRepositoryState,
  type CardStep,
} from './add-repository.ts'

interface AddRepositoryViewProps {
  onBack: () => void
  /** Null while a clone is still under way. */
  onAdded: (repoId: string | null) => void
}

/** Adds a repository from its folder or its address, or makes a new one. */
export function AddRepositoryView({ onBack, onAdded }: AddRepositoryViewProps) {
  const t = useTranslation()
  const [state, send] = useReducer(addRepositoryReducer, emptySource)
  // A submitted step is kept inside 'submitting', so the fields can go on showing what was entered
  // while the backend works.
  const shown = state.step === 'submitting' ? state.from : state
  // Takes `shown` rather than `state`, so the notice below the clone folder doesn't vanish during
  // a submit.
  const cloneTarget = useCloneTarget(shown)
  const submit = useSubmit(send, onAdded)
  useResolve(state, send)
  const isBusy = state.step === 'resolving' || state.step === 'submitting'
  // Takes `state` rather than `shown`: both busy steps answer false here, which keeps a second
  // submit from starting.
  const canSubmit = canSubmitAddRepository(state, { cloneTarget })
  return (
    <Subpage
      title={t('settings.repositories.add')}
      ancestors={[{ label: t('settings.page.repositories'), onSelect: onBack }]}
      dirty={holdsTypedText(state)}
    >
      <form
        className={styles.form}
        onSubmit={(event) => {
          // Without this the browser would send the form itself and load the page anew.
          event.preventDefault()
          // The submit button isn't disabled through its `disabled` prop while busy, so this check
          // is what stops a submit that arrives then.
          if (!canSubmit) return
          // The first submit only has the source looked at. The card that comes of it needs a
          // submit of its own.
          if (state.step === 'source') return send({ type: 'resolve' })
          if (state.step === 'card' || state.step === 'create') void submit(state)
        }}
      >
        {(shown.step === 'source' || shown.step === 'resolving') && <SourceFields state={shown} send={send} />}
        {shown.step === 'create' && <CreateFields state={shown} send={send} />}
        {shown.step === 'card' && <CardFields state={shown} cloneTarget={cloneTarget} send={send} />}
        <div className={styles.formActions}>
          {shown.step === 'source' ? (
            <Button onClick={() => send({ type: 'create-new' })}>{t('repo.add.createNew')}</Button>
          ) : (
            !isBusy && (
              <Button
                onClick={() =>
                  send(shown.step === 'card' ? { type: 'change-source' } : { type: 'source-changed', source: '' })
                }
              >
                {t('repo.add.changeSource')}
              </Button>
            )
          )}
          <Button type="submit" variant="primary" disabled={!canSubmit && !isBusy} loading={isBusy}>
            {t(shown.step === 'source' || shown.step === 'resolving' ? 'common.continue' : 'settings.repositories.add')}
          </Button>
        </div>
      </form>
    </Subpage>
  )
}

/** What is being added needs its form no more. */
const holdsTypedText = (state: AddRepositoryState) =>
  state.step !== 'submitting' && (state.step !== 'source' || state.source.trim() !== '')

/**
 * The dispatch of the reducer, handed down so that the field components keep no copy of the form's
 * state.
 */
type Send = (event: AddRepositoryEvent) => void

/** Looks at what the person has typed. */
function useResolve(state: AddRepositoryState, send: Send): void {
  const t = useTranslation()
  const { app } = useBackendClient()
  const { value } = useAppSetting('tasks.branchPrefix')
  // Null in every step but 'resolving', so the effect below depends on a plain string. Asking for
  // the same source twice still runs it twice, as the state passes through 'source', and so
  // through null, in between.
  const source = state.step === 'resolving' ? state.source : null
  // An effect event reads the current client, setting and translation without being a dependency.
  // A change of the setting during a look therefore doesn't start the look again.
  const look = useEffectEvent(async (asked: string, signal: AbortSignal) => {
    // A value that isn't a string counts as no prefix. The card keeps the prefix as it is at this
    // moment, whatever the setting becomes later.
    const globalPrefix = typeof value === 'string' ? value : ''
    try {
      const inspection = await withAbortSignal(app, { signal }).inspectRepoSource(asked)
      // The reducer drops answers outside 'resolving', but it can't tell one look from another. If
      // a second source is being resolved by now, this check keeps the answer for the first from
      // being taken for it.
      if (!signal.aborted) send({ type: 'resolved', inspection, globalPrefix })
    } catch (err) {
      // A look that was called off is no failure to tell anyone about, and its source must not
      // overwrite newer text.
      if (signal.aborted) return
      // Leaves 'resolving' with the text kept, so the person can correct it or try again.
      send({ type: 'source-changed', source: asked })
      toast.error({ title: t('repo.add.inspectFailed'), cause: err })
    }
  })
  useEffect(() => {
    if (source === null) return
    const controller = new AbortController()
    void look(source, controller.signal)
    // Runs when the person types during a look, as that leaves 'resolving', and when the view
    // closes.
    return () => controller.abort()
  }, [source])
}

/**
 * Asks what lies where the clone would go, anew for each pair of address and parent folder. The
 * result is undefined for everything but a clone's card, and also until an answer is there.
 * Undefined doesn't block the submit, which is why `addCard` asks again.
 */
function useCloneTarget(state: AddRepositoryState) {
  const { git } = useBackendClient()
  const clone = state.step === 'card' && state.inspection.kind === 'clone' ? state.inspection : undefined
  const parentPath = state.step === 'card' ? state.cloneParent : ''
  const { data } = useQuery({
    queryKey: queryKeys.cloneTarget(clone?.url ?? '', parentPath),
    // Runs only while enabled, so `clone` is set here. An empty parent folder is left out of the
    // request instead of being sent as an empty string.
    queryFn: ({ signal }) =>
      withAbortSignal(git, { signal }).inspectCloneTarget({ url: clone!.url, ...(parentPath && { parentPath }) }),
    enabled: clone !== undefined,
    staleTime: 0,
  })
  // A disabled query can still return what the cache holds for its key, so without a clone its
  // data is ignored.
  return clone && data
}

/**
 * All that a retry needs. The toast can start the clone again from this after the form is gone.
 */
interface BackgroundClone {
  url: string
  folderName: string
  description: string | undefined
  add: () => Promise<RepoRecord>
}

/**
 * Returns the function that carries out a submitted step. Its callbacks may finish after the view
 * has closed, so both `onAdded` and `fail` ask `isShown` before they touch the view.
 */
function useSubmit(send: Send, show: AddRepositoryViewProps['onAdded']) {
  const t = useTranslation()
  const { app, git } = useBackendClient()
  const queryClient = useQueryClient()
  const isShown = useIsMounted()

  /** Whoever has left meanwhile stays where they are. */
  const onAdded: typeof show = (repoId) => isShown() && show(repoId)

  // The toast appears even when the view is gone; only the way back to the form depends on it
  // still being there.
  function fail(title: string, err: unknown): void {
    toast.error({ title, cause: err })
    if (isShown()) send({ type: 'submit-failed' })
  }

  // A local folder is added directly. For a clone the target decides: 'tracked' hands over the
  // known id, 'conflict' is awaited so that a rejection brings the card back, and anything else is
  // cloned in the background.
  async function addCard({ inspection, values, globalPrefix, cloneParent }: CardStep): Promise<void> {
    const { name: folderName } = inspection.facts
    // A blank name, or one equal to the folder's, is stored as null. With the folder 'shop', 'Shop
    // ' gives 'Shop', while 'shop' and ' ' both give null.
    const name = values.name.trim()
    const words = {
      customName: name && name !== folderName ? name : null,
      description: values.description.trim() || null,
      branchPrefix: ownPrefixOf(values.prefix, globalPrefix),
    }
    if (inspection.kind === 'local') {
      // Read once, so that both times of the new record are equal.
      const now = new Date().toISOString()
      const given = { path: inspection.rootPath, name: folderName, addedAt: now, lastActivityAt: now }
      return onAdded((await app.addRepo({ ...given, ...words })).id)
    }
    const options = { url: inspection.url, ...(cloneParent && { parentPath: cloneParent }) }
    // The answer on the card may be missing or out of date by now, so the decision rests on a
    // fresh one.
    const target = await git.inspectCloneTarget(options)
    if (target.status === 'tracked') return onAdded(target.repoId)
    // A function rather than a started promise, because the toast's retry has to run it again.
    const add = () => cloneOrAdoptRepository(app, git, queryClient, { ...options, ...words })
    if (target.status === 'conflict') return onAdded((await add()).id)
    // A clone takes its time, and needs nobody to wait for it here.
    onAdded(null)
    // Not awaited. The submit has ended by the time the clone does, so a failure shows up in the
    // toast and not in the `catch` of the submit.
    cloneInBackground({ url: inspection.url, folderName, description: words.description ?? undefined, add })
  }

  /** Only the page then adds the repository, as it was described. */
  function cloneInBackground(clone: BackgroundClone): void {
    const { url, folderName, description, add } = clone
    // One id for each address ties the later toasts, and those of a retry, to the first one.
    const notice = { id: `clone ${url}`, holdsWork: true }
    toast.info({ ...notice, title: t('repo.add.cloning', { name: folderName }) })
    // Both handlers go to a single `then`, so the second deals with a failure of `add` only and
    // not with one in the success toast.
    add().then(
      ({ name }) => toast.success({ id: notice.id, title: t('repo.add.cloned', { name }) }),
      (err: unknown) =>
        toast.error({
          ...notice,
          title: t('repo.add.cloneFailed', { url }),
          cause: err,
          // Nothing else has these words any more.
          quote: description,
          actions: [{ label: t('agent.error.tryAgain'), onClick: () => cloneInBackground(clone) }],
        }),
    )
  }

  return async (state: Extract<AddRepositoryState, { step: 'card' | 'create' }>) => {
    // Comes before the first await, so the form is busy at once. Success sends no event: the state
    // stays 'submitting' and `onAdded` takes over.
    send({ type: 'submit' })
    try {
      // The `await` matters: a bare `return` would let a rejection pass by the `catch` below, and
      // the form would stay busy.
      if (state.step === 'card') return await addCard(state)
      const { parentPath, folderName } = state
      // The folder has to exist as a repository before `addRepo` gets the path that `initRepo`
      // returns. An empty parent folder is left out of the request.
      const path = await git.initRepo({ folderName: folderName.trim(), ...(parentPath && { parentPath }) })
      onAdded((await app.addRepo({ path })).id)
    } catch (err) {
      fail(t(state.step === 'card' ? 'repo.add.failed' : 'repo.add.createFailed'), err)
    }
  }
}

function SourceFields({
  state,
  send,
}: {
  state: Extract<AddRepositoryState, { step: 'source' | 'resolving' }>
  send: Send
}) {
  const t = useTranslation()
  const id = useId()
  const { pick } = useDirectoryPicker()
  // The reducer already stores null for 'empty'. Excluding it here as well takes it out of the
  // type, so no message key is built for it.
  const error = state.step === 'source' && state.error !== null && state.error !== 'empty' ? state.error : undefined
  return (
    <Field
      label={t('repo.add.source')}
      htmlFor={id}
      help={t('repo.add.sourceHelp')}
      message={error && { tone: 'error', text: t(`repo.add.invalid.${error}`) }}
    >
      <div className={styles.rootField}>
        <Input
          id={id}
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person came to write it
          autoFocus
          spellCheck={false}
          autoComplete="off"
          value={state.source}
          onChange={({ target }) => send({ type: 'source-changed', source: target.value })}
        />
        <IconButton
          size="sm"
          label={t('settings.chooseFolder')}
          onClick={async () => {
            const path = await pick({ title: t('settings.repositories.add') })
            if (!path) return
            // The order counts: 'resolve' reads the source from the state and does nothing outside
            // the 'source' step, which this event sets.
            send({ type: 'source-changed', source: path })
            send({ type: 'resolve' })
          }}
        >
          <FolderOpen aria-hidden />
        </IconButton>
      </div>
    </Field>
  )
}

interface FolderFieldProps {
  label: string
  value: string
  help?: string | undefined
  message?: Parameters<typeof Field>[0]['message']
  onChange: (path: string) => void
}

/**
 * A folder that can be typed or picked. The default root is shown only as a placeholder and never
 * written into `value`, so a field left alone reports nothing and stays empty.
 */
function FolderField({ label, value, help, message, onChange }: FolderFieldProps) {
  const t = useTranslation()
  const id = useId()
  const { git } = useBackendClient()
  const { pick } = useDirectoryPicker()
  const { data: root } = useQuery({
    queryKey: queryKeys.defaultRoot('repositories'),
    queryFn: () => git.getDefaultRepositoriesRoot(),
  })
  return (
    <Field label={label} htmlFor={id} help={help} message={message}>
      <div className={styles.rootField}>
        <Input
          id={id}
          spellCheck={false}
          autoComplete="off"
          placeholder={root}
          value={value}
          onChange={({ target }) => onChange(target.value)}
        />
        <IconButton
          size="sm"
          label={t('settings.chooseFolder')}
          onClick={async () => {
            // The picker opens at what was typed, or at the default root when nothing was. If it
            // gives no path, the value stays.
            const path = await pick({ title: label, defaultPath: value || root })
            if (path) onChange(path)
          }}
        >
          <FolderOpen aria-hidden />
        </IconButton>
      </div>
    </Field>
  )
}

/**
 * Each field sends only its own property, and the reducer merges it into the step, so neither
 * overwrites the other.
 */
function CreateFields({ state, send }: { state: Extract<AddRepositoryState, { step: 'create' }>; send: Send }) {
  const t = useTranslation()
  const id = useId()
  return (
    <>
      <Field label={t('repo.add.folderName')} htmlFor={id}>
        <Input
          id={id}
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person came to write it
          autoFocus
          spellCheck={false}
          value={state.folderName}
          onChange={({ target }) => send({ type: 'create-changed', folderName: target.value })}
        />
      </Field>
      <FolderField
        label={t('repo.add.parentFolder')}
        value={state.parentPath}
        onChange={(parentPath) => send({ type: 'create-changed', parentPath })}
      />
    </>
  )
}

interface CardFieldsProps {
  state: CardStep
  cloneTarget: ReturnType<typeof useCloneTarget>
  send: Send
}

function CardFields({ state: { inspection, values, cloneParent }, cloneTarget, send }: CardFieldsProps) {
  const t = useTranslation()
  const [nameId, prefixId, descriptionId] = [useId(), useId(), useId()]
  // Set by the first edit of the description and kept through a failed submit, as the card stays
  // mounted meanwhile.
  const [isTouched, touch] = useState(false)
  const { facts } = inspection
  const isTracked = inspection.kind === 'local' && inspection.alreadyTracked
  // `canSubmitAddRepository` asks the same function with the same values, so the message and the
  // disabled button agree.
  const problem = prefixProblem(values.prefix, facts.branchNames)
  return (
    <>
      <PathRow
        kind="repo"
        path={inspection.kind === 'clone' ? inspection.url : inspection.rootPath}
        {...(inspection.kind === 'clone' && { actions: <span /> })}
      />
      <RepoFactsLine facts={facts} webUrl={null} />
      {isTracked && <p role="alert">{t('repo.add.alreadyTracked')}</p>}
      <Field label={t('repo.card.name')} htmlFor={nameId}>
        <Input
          id={nameId}
          value={values.name}
          placeholder={facts.name}
          onChange={({ target }) => send({ type: 'card-changed', patch: { name: target.value } })}
        />
      </Field>
      <RepoDescriptionField
        id={descriptionId}
        value={values.description}
        touched={isTouched}
        origin={facts.descriptionOrigin}
        onChange={(description) => {
          touch(true)
          send({ type: 'card-changed', patch: { description } })
        }}
      />
      <Field
        label={t('settings.branchPrefix.label')}
        htmlFor={prefixId}
        help={t('repo.card.branchPrefixHelp')}
        message={
          problem && {
            tone: 'error',
            text: problem.inWay
              ? t('repo.card.branchPrefixInWay', { branch: problem.inWay })
              : t('repo.card.branchPrefixInvalid'),
          }
        }
      >
        <Input
          id={prefixId}
          spellCheck={false}
          autoComplete="off"
          value={values.prefix}
          onChange={({ target }) => send({ type: 'card-changed', patch: { prefix: target.value } })}
        />
      </Field>
      {inspection.kind === 'clone' && (
        <FolderField
          label={t('repo.clone.destination')}
          value={cloneParent}
          {...cloneTargetNotice(t, { cloneTarget, folderName: facts.name })}
          onChange={(parentPath) => send({ type: 'clone-parent-changed', parentPath })}
        />
      )}
    </>
  )
}
