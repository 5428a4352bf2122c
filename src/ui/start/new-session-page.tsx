/*
 * Renders the form that starts a session: a prompt, a folder and an agent. Folder and agent are
 * derived on each render from what was picked here or, failing that, from an earlier session,
 * while the prompt lives outside React in a shared draft. Sending runs one chain: read the draft,
 * check the folder with the backend, upload the attachments, then hand the request to the start
 * mutation. A step that refuses ends the chain and leaves the draft as it was, so the person can
 * correct and send again.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { Plus } from 'lucide-react'
import { useEffect, useId, useRef, useState } from 'react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { agentsQuery } from '#ui/session/agents-query.ts'
import { useFileAccess } from '#ui/session/composer/attachments/file-access.ts'
import { uploadPromptAttachments } from '#ui/session/composer/attachments/upload-attachments.ts'
import { createAttachmentUploader } from '#ui/session/composer/attachments/uploader.ts'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import { PromptComposer, type PromptComposerHandle } from '#ui/session/composer/prompt-composer.tsx'
import { noTaskResources } from '#ui/stand-ins.ts'
import { AddAgentDialog } from './add-agent-dialog.tsx'
import { FolderField, folderProblem } from './folder-field.tsx'
import styles from './new-session-page.module.css'
import { useSessions } from './sessions.ts'
import { StartProblem } from './start-problem.tsx'
import { useSessionStart } from './starting-session.ts'
import { useDashboardSearch } from './use-dashboard-search.ts'

/**
 * The same key as the draft that `moveDraftToNewSession` writes to, so text carried over from
 * another session stands in this form.
 */
const draft = sessionDrafts.draftOf('new-session')
const maxRecentFolders = 8

export function NewSessionPage() {
  const t = useTranslation()
  const id = useId()
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const { from } = useDashboardSearch()
  const { data: sessions = [] } = useSessions()
  const { data: agents } = useAgents()
  const start = useSessionStart()
  const access = useFileAccess()
  const composer = useRef<PromptComposerHandle>(null)

  // What failed is tried again; else a new session mostly goes on where the last one was.
  const failed = start.isError ? start.variables : undefined
  // A failed request and a session both have `worktreePath` and `adapterId`, so either can fill
  // the form. With no failure, sessions [a, b] and `from` = b, it is b; without `from` it is a,
  // the one last written to.
  const source = failed ?? sessions.find((session) => session.id === from) ?? sessions[0]
  const [chosenFolder, setFolder] = useState<string>()
  const [chosenAgent, setAgent] = useState<string>()
  const [problem, setProblem] = useState<string>()
  const [isAdding, setAdding] = useState(false)
  // Undefined means not picked yet, so the value follows `source`. A field the person has emptied
  // holds '' and stays empty, because `??` passes over undefined and null but not ''.
  const folder = chosenFolder ?? source?.worktreePath ?? ''
  // An id that is not in the filtered list gives the first agent instead. It is undefined only
  // while the agents load or when there are none.
  const agent = agents?.find((entry) => entry.id === (chosenAgent ?? source?.adapterId)) ?? agents?.[0]
  // A Set keeps the first occurrence of each folder, so the order stays that of the sessions, last
  // written to first, and a folder used by many sessions takes one place of the eight.
  const recent = [...new Set(sessions.map(({ worktreePath }) => worktreePath))].slice(0, maxRecentFolders)

  const isReady = agents !== undefined
  // Until the agents are there the page shows only the loading status and the composer's ref is
  // null. Focusing on mount would therefore reach nothing.
  useEffect(() => {
    if (isReady) composer.current?.focus()
  }, [isReady])

  async function submit() {
    // Read once, before anything is awaited: this snapshot is what gets sent, and `text` is
    // compared with the draft again at the end.
    const { text, attachments } = draft.read()
    // Comes before the check for an empty prompt, so without an agent even an empty form leads to
    // the dialog for adding one.
    if (!agent) return setAdding(true)
    // One attachment is enough to send: text of spaces with one file goes out with '' as its
    // prompt. A second press during a start only focuses the composer.
    if (start.isPending || (text.trim() === '' && attachments.length === 0)) return composer.current?.focus()
    // Zero stale time makes this ask the backend on every send, since a cached listing may
    // describe a folder that has changed since.
    const listing = await queryClient.fetchQuery({
      queryKey: queryKeys.directoryListings(folder),
      queryFn: () => client.app.listDirectory(folder),
      staleTime: 0,
    })
    // An empty field has its own message, whatever the listing says. The folder is settled before
    // the upload, so a refused one costs no upload.
    const refusal = folder === '' ? t('start.folderMissing') : folderProblem(t, listing)
    setProblem(refusal ?? undefined)
    if (refusal) return document.getElementById(`${id}-folder`)?.focus()

    const uploader = createAttachmentUploader(client, access)
    const uploaded = await uploadPromptAttachments(
      attachments,
      { kind: 'staging' },
      { ...uploader, attachLink: noTaskResources },
    ).catch(() => null)
    // A toast has told why.
    if (!uploaded) return
    // Both ids are made anew on each try, and the folder goes out as the backend's listing names
    // it, not as typed. The draft is cleared only while its text still equals what was sent, so
    // words typed during the start are kept.
    start.mutate(
      {
        sessionId: crypto.randomUUID(),
        adapterId: agent.id,
        worktreePath: listing.path,
        initialPrompt: text.trim(),
        initialPromptId: crypto.randomUUID(),
        attachments: uploaded.attachments,
      },
      { onSuccess: () => draft.read().text === text && draft.clear() },
    )
  }

  if (!agents) return <LoadingStatus label={t('common.loading')} />
  return (
    <div className={styles.page}>
      <div className={styles.form}>
        <h1 className={styles.heading}>{t('chat.emptyState.title')}</h1>
        {start.error && (
          <StartProblem
            error={start.error}
            name={agents.find((entry) => entry.id === failed?.adapterId)?.name ?? ''}
            onRetry={() => void submit()}
          />
        )}
        <PromptComposer
          ref={composer}
          draft={draft}
          access={access}
          label={t('start.prompt')}
          placeholder={t('start.promptPlaceholder')}
          onSend={() => void submit()}
        >
          <Button variant="primary" size="sm" loading={start.isPending} onClick={() => void submit()}>
            {t('start.start')}
          </Button>
        </PromptComposer>
        <div className={styles.field}>
          <label htmlFor={`${id}-folder`}>{t('start.folder')}</label>
          <FolderField
            id={`${id}-folder`}
            value={folder}
            recent={recent}
            error={problem}
            onChange={(path) => {
              // The message was about the former path, so it goes with the first change. The new
              // path is checked at the next send.
              setFolder(path)
              setProblem(undefined)
            }}
          />
        </div>
        <AgentChoice agents={agents} chosen={agent} onChoose={setAgent} onAdd={() => setAdding(true)} />
      </div>
      <AddAgentDialog open={isAdding} onClose={() => setAdding(false)} onAdded={setAgent} />
    </div>
  )
}

/** The agents that can be talked with. One of the person's own stays when its program is gone, so that they learn of it. */
function useAgents() {
  return useQuery({
    ...agentsQuery(useBackendClient()),
    // An agent with a `terminal` entry counts only if its strategies include 'acp'; one without
    // that entry needs just to be enabled. The second filter drops what is not installed, except
    // ids that begin with 'custom:'.
    select: (agents) =>
      agents
        .filter(({ enabled, terminal }) => enabled && (!terminal || terminal.strategies.includes('acp')))
        .filter(({ id, installed }) => installed || id.startsWith('custom:')),
  })
}

/**
 * `chosen` is undefined only when `agents` is empty, since the page falls back to the first agent.
 */
interface AgentChoiceProps {
  agents: readonly AgentListEntry[]
  chosen: AgentListEntry | undefined
  onChoose: (id: string) => void
  onAdd: () => void
}

/**
 * Holds no state: the checked button follows from `chosen`, and a click reports the id to the
 * page. With no agents the add button turns primary, being the one way on.
 */
function AgentChoice({ agents, chosen, onChoose, onAdd }: AgentChoiceProps) {
  const t = useTranslation()
  return (
    <fieldset className={styles.field}>
      <legend>{t('start.agent')}</legend>
      {agents.length === 0 && <p className={styles.help}>{t('start.noAgents')}</p>}
      <div className={styles.agents}>
        {agents.map(({ id, installed, name }) => (
          <label key={id} className={styles.agent}>
            <input type="radio" name="agent" checked={id === chosen?.id} onChange={() => onChoose(id)} />
            {name}
            {!installed && <span className={styles.missing}>{t('start.notInstalled')}</span>}
          </label>
        ))}
        <Button variant={agents.length === 0 ? 'primary' : 'ghost'} size="sm" onClick={onAdd}>
          <Plus aria-hidden />
          {t('start.addAgent')}
        </Button>
      </div>
    </fieldset>
  )
}
