/*
 * Holds the start of a session up to the caller's `onStart`: it picks defaults for folder and
 * agent, checks them, uploads attachments and hands over the values. `submit` settles what can be
 * decided at once, then the `sending` mutation does the slow steps in order: read the draft, check
 * the folder, upload, start, remember the choice, clear and save the draft, call `onStarted`. A
 * step that fails ends the run before the draft is touched. Failures of `onStart` come back
 * through the `failure` prop, others that reject through the mutation's own error.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query'
import { useEffect, useId, useRef, useState, type ReactNode } from 'react'
import type { PromptAttachment } from '#common/session/attachments.ts'
import { AddAgentDialog } from '#ui/agents/install/add-agent-dialog.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useFileAccess } from '#ui/session/composer/attachments/file-access.ts'
import { uploadPromptAttachments } from '#ui/session/composer/attachments/upload-attachments.ts'
import { createAttachmentUploader } from '#ui/session/composer/attachments/uploader.ts'
import type { PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { PromptComposer, type PromptComposerHandle } from '#ui/session/composer/prompt-composer.tsx'
import { overridesFromSelection } from '#ui/session/data/launch-choice.ts'
import { rememberLaunchChoice, useStoredLaunchChoice } from '#ui/session/data/stored-launch-choice.ts'
import { noTaskResources } from '#ui/stand-ins.ts'
import { useRecentFolders, useSessions } from '../sessions.ts'
import { AgentChoice } from './agent-choice.tsx'
import { isStartable, launchOf, useAgents } from './agents.ts'
import { FolderField, folderProblem } from './folder-field.tsx'
import styles from './start-form.module.css'
import { StartProblem, type StartError } from '#ui/tasks/composer/session-draft/start-problem.tsx'

/**
 * Adds to the agent's id, and the `acp` strategy where the agent has it, what the person filled
 * in.
 */
export interface StartValues extends ReturnType<typeof launchOf> {
  /** One that exists; empty when none was asked for or given. */
  folder: string
  /**
   * Trimmed at both ends; may be empty when there are attachments.
   */
  prompt: string
  /**
   * As the upload returned them, not as the draft holds them.
   */
  attachments: PromptAttachment[]
}

interface StartFormProps<Started> {
  draft: PromptDraft
  /** What the form begins with; else it goes on where the last session was. */
  source: { adapterId?: string | undefined; worktreePath?: string | undefined } | undefined
  /** `given`: the place is settled, and the children tell it. */
  folder: 'required' | 'optional' | 'given'
  /** Why the last start failed. */
  failure: { error: StartError; adapterId: string } | undefined
  /**
   * The caller's own pending state; it keeps a second start out along with the form's mutation.
   */
  isStarting: boolean
  /** Off where a key that was meant for something else must not start anything. */
  takesFocus?: boolean
  /** The draft is emptied once it resolves. Its failure comes back as `failure`. */
  onStart: (values: StartValues) => Promise<Started>
  /** Runs when the next page would find the draft empty too. */
  onStarted?: (started: Started) => void
  children?: ReactNode
}

/** A prompt, a folder and an agent. Whatever goes wrong, the prompt stays. */
export function StartForm<Started>(props: StartFormProps<Started>) {
  const {
    draft,
    source,
    folder: folderRule,
    failure,
    isStarting,
    takesFocus = true,
    onStart,
    onStarted,
    children,
  } = props
  const t = useTranslation()
  const id = useId()
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const { data: sessions } = useSessions()
  const { data: agents, error: agentsError } = useAgents()
  const recent = useRecentFolders()
  const access = useFileAccess()
  const form = useRef<HTMLDivElement>(null)
  const composer = useRef<PromptComposerHandle>(null)

  // Undefined means that the person hasn't chosen, so the defaults below may still change as
  // sessions and agents load. An emptied folder field is a choice and stays empty.
  const [chosenFolder, setFolder] = useState<string>()
  const [chosenAgent, setAgent] = useState<string>()
  const [problem, setProblem] = useState<string>()
  const [isAdding, setAdding] = useState(false)
  // Only null and undefined fall through, so a source with `worktreePath: ''` gives an empty field
  // and not the most recent folder.
  const folder = folderRule === 'given' ? '' : (chosenFolder ?? source?.worktreePath ?? recent[0] ?? '')
  const lastChoice = useStoredLaunchChoice()
  const wanted = chosenAgent ?? source?.adapterId ?? lastChoice?.adapterIdOverride ?? sessions?.[0]?.adapterId
  // The wanted agent is kept even if it can't start now, and `submit` then points to its check.
  // The first startable one steps in only when the wanted id isn't in the list.
  const agent = agents?.find((entry) => entry.id === wanted) ?? agents?.find(isStartable)

  useEffect(() => {
    if (takesFocus) composer.current?.focus()
  }, [takesFocus])

  /** Nothing for a folder that can't be taken; its field says why. */
  async function checkFolder(): Promise<string | undefined> {
    // An empty string means that no folder is needed; undefined is kept for a refusal, so callers
    // must compare with undefined and not test for truth.
    if (folder === '' && folderRule !== 'required') return ''
    // The field's suggestions share this cache key, so an older listing may be at hand. A stale
    // time of zero asks the backend again, since the folder may have gone meanwhile.
    const listing = await queryClient.fetchQuery({
      queryKey: queryKeys.directoryListings(folder),
      queryFn: () => client.app.listDirectory(folder),
      staleTime: 0,
    })
    // Only a required folder can be empty here, and it gets a message of its own.
    const refusal = folder === '' ? t('start.folderMissing') : folderProblem(t, listing)
    setProblem(refusal ?? undefined)
    // Passes on the path the backend reports, which may be written differently from the typed one.
    if (!refusal) return listing.path
    document.getElementById(`${id}-folder`)?.focus()
    return undefined
  }

  const sending = useMutation({
    async mutationFn(launch: ReturnType<typeof launchOf>) {
      // Read before the first wait, so this run sends one state of the draft even if the person
      // types on.
      const { text, attachments } = draft.read()
      const path = await checkFolder()
      // Ends without an error, because the folder field already shows the problem and has the
      // focus.
      if (path === undefined) return
      const uploader = { ...createAttachmentUploader(client, access), attachLink: noTaskResources }
      // A failed upload becomes null, so it doesn't appear a second time as the mutation's error.
      const uploaded = await uploadPromptAttachments(attachments, { kind: 'staging' }, uploader).catch(() => null)
      // A toast has told why.
      if (!uploaded) return
      // The empty second handler takes only a rejection of `onStart`, which the caller reports as
      // `failure`. An error thrown in the first handler passes it by and shows up as
      // `sending.error`.
      await onStart({ ...launch, folder: path, prompt: text.trim(), attachments: uploaded.attachments }).then(
        async (started) => {
          // Only a start that worked becomes the default for the next form.
          rememberLaunchChoice(overridesFromSelection(launch, lastChoice))
          // Text changed during the start is left alone. If `Fix it` was sent and the draft now
          // reads `Fix it, please`, nothing is cleared. The save is awaited so that `onStarted`
          // can't open a page that reads the old draft.
          if (draft.read().text === text) draft.clear()
          await draft.save()
          onStarted?.(started)
        },
        () => {},
      )
    },
  })
  const isBusy = isStarting || sending.isPending

  // Runs for the button, the composer's send and the retry alike. Each check that fails moves the
  // person to what is missing: the add dialog when there are no agents, the agent choice, the
  // agent's check, or the prompt. Attachments alone are enough to start.
  function submit() {
    const { text, attachments } = draft.read()
    if (!agents || isBusy) return
    if (!agent) return agents.length === 0 ? setAdding(true) : focusIn('fieldset button')
    if (!isStartable(agent)) return focusIn('[data-check-again]')
    if (text.trim() === '' && attachments.length === 0) return composer.current?.focus()
    sending.mutate(launchOf(agent))
  }
  // Searches within this form only, and does nothing when no element matches.
  const focusIn = (selector: string) => form.current?.querySelector<HTMLElement>(selector)?.focus()

  // The form's own error comes before the caller's. It carries the agent chosen now, while
  // `failure` names the one that was started.
  const shownFailure = sending.error ? { error: sending.error, adapterId: agent?.id } : failure
  return (
    <div ref={form} className={styles.form}>
      {shownFailure && (
        <StartProblem
          error={shownFailure.error}
          name={agents?.find((entry) => entry.id === shownFailure.adapterId)?.name ?? ''}
          onRetry={submit}
        />
      )}
      <PromptComposer
        ref={composer}
        draft={draft}
        access={access}
        label={t('start.prompt')}
        placeholder={t('start.promptPlaceholder')}
        onSend={submit}
      >
        <Button variant="primary" size="sm" aria-disabled={!agents} loading={isBusy} onClick={submit}>
          {t('start.start')}
        </Button>
      </PromptComposer>
      {children}
      {folderRule !== 'given' && (
        <div className={styles.field}>
          <label htmlFor={`${id}-folder`}>{t('start.folder')}</label>
          <FolderField
            id={`${id}-folder`}
            value={folder}
            recent={recent}
            error={problem}
            onChange={(path) => {
              setFolder(path)
              // The message was about the old path, so it goes with the first edit.
              setProblem(undefined)
            }}
          />
          {folderRule === 'optional' && !problem && <p className={styles.hint}>{t('start.folderOptional')}</p>}
        </div>
      )}
      {agents && <AgentChoice agents={agents} chosen={agent} onChoose={setAgent} onAdd={() => setAdding(true)} />}
      {!agents &&
        (agentsError ? <p role="alert">{agentsError.message}</p> : <LoadingStatus label={t('common.loading')} />)}
      <AddAgentDialog open={isAdding} onClose={() => setAdding(false)} onAdded={setAgent} />
    </div>
  )
}

/** A form alone on its page. */
export const FormPage = ({ heading, children }: { heading: string; children: ReactNode }) => (
  <div className={styles.page}>
    <div className={styles.column}>
      <h1 className={styles.heading}>{heading}</h1>
      {children}
    </div>
  </div>
)
