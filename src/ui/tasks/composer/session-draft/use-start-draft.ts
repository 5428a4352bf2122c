import { useMutation, useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent } from 'react'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { StartedFrom } from '#common/tasks/launch.ts'
import type { PromptPreset } from '#contract/prompts/presets.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { askPatiently } from '#ui/foundation/client/ask-patiently.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { rememberDraftSettings } from '#ui/foundation/drafts/draft-tabs.ts'
import type { DraftRef } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { cachedSessions } from '#ui/foundation/helpers/place-context.ts'
import { useIsSeen } from '#ui/foundation/kept-view.ts'
import { useRevealTask } from '#ui/foundation/routes/show-task.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { useFileAccess } from '#ui/session/composer/attachments/file-access.ts'
import { linkAttacherOf } from '#ui/session/composer/attachments/pasted-task-links.ts'
import { uploadPromptAttachments } from '#ui/session/composer/attachments/upload-attachments.ts'
import { createAttachmentUploader } from '#ui/session/composer/attachments/uploader.ts'
import type { PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { updateAttachments } from '#ui/session/composer/sending/chat-sender.ts'
import { useAgentSessionById } from '#ui/session/data/roster.ts'
import { rememberLaunchChoice } from '#ui/agents/settings/stored-launch-choice.ts'
import { reviewItemsQuery } from '#ui/session/transcript/requests/reviews/review-items.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'
import { draftStarts, useIsDraftStarting } from '#ui/work/composer/draft-starts.ts'
import { withoutSentComments } from './sent-comments.ts'
import {
  archiveDiscarded,
  readDraft,
  startFromDraft,
  type DraftPlace,
  type DraftStart,
} from '#ui/session/composer/drafts/start-from-draft.ts'

interface StartOptions {
  ref: DraftRef
  prompt: PromptDraft
  startedFrom: StartedFrom
  /** An earlier session of the task still waits for a sign-in, and would start beside this one. */
  awaitsSignIn: boolean
  /** Hears of each session that has started, also after its pane was closed. */
  onLanded: (sessionId: string, attempt: AbortSignal) => void
}

export interface StartRequest {
  /** What the agent is told, in place of what stands in the draft. */
  text: string
  /** What stood in the draft when the person sent it. */
  startedText: string
  /** The action that the person chose in place of sending their words alone. */
  action?: PromptPreset | undefined
  agent: DraftStart['agent']
  /** The agent is that of the action: the next session begins with the person's own again. */
  isPinned: boolean
  strategy: SessionStrategy | undefined
  place: DraftPlace | undefined
  repo: Pick<RepoRecord, 'id' | 'path'> | undefined
  /** For a place that Orvane has cleaned up. */
  restorePlace: (() => Promise<void>) | undefined
}

/** A line can be dead for a while before the page notices, and is soon replaced then. */
const deadLineRetryMs = [1000, 3000, 5000]

/** The next draft of the task begins with the choices of this one, but for the name of its branch. */
function rememberSettings(ref: DraftRef): void {
  const { branchTarget, ...draft } = readDraft(ref)
  const target = branchTarget && { ...branchTarget, value: { ...branchTarget.value, branchName: '' } }
  rememberDraftSettings(ref.taskId, { ...draft, ...(target && { branchTarget: target }) })
}

/** Starts the session of a draft. Until that is there, the draft stays as it is. */
export function useStartDraft({ ref, prompt, startedFrom, awaitsSignIn, onLanded }: StartOptions) {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const access = useFileAccess()
  const revealTask = useRevealTask()
  const { data: task } = useTask(ref.taskId)
  const isSeen = useIsSeen()

  const land = useEffectEvent((sessionId: string, attempt: AbortSignal) => {
    if (isSeen()) {
      pageLog('task-launch', 'session landed', { sessionId, taskId: ref.taskId, via: 'draft-start-resolved' })
    }
    onLanded(sessionId, attempt)
  })

  /** Nothing when no session came of it: the person has given up, or was told what is missing. */
  async function run(request: StartRequest, attempt: AbortSignal) {
    const { text: given, startedText, agent, isPinned, strategy, place, repo, restorePlace } = request
    const { app, connection } = client
    const delaysMs = connection?.state() === 'connected' ? deadLineRetryMs : []
    // A draft that counts as started goes when another device starts it, and with it what only this page has.
    if (connection) await askPatiently(() => app.getConnectionRole(), delaysMs)
    const uploader = { ...createAttachmentUploader(client, access), attachLink: linkAttacherOf(client, ref.taskId) }
    const target = { kind: 'task', taskId: ref.taskId } as const
    const { attachments: written } = prompt.read()
    const uploaded = await uploadPromptAttachments(written, target, uploader).catch(() => undefined)
    // For files that could not be uploaded, a toast has told why.
    if (!uploaded || attempt.aborted) return undefined
    const { attachments, updated } = uploaded
    // They are not uploaded again when the start fails.
    updateAttachments(prompt, updated)
    // A page that was opened later has not heard of the wait, but the task tells that a launch is under way.
    if (awaitsSignIn || task?.hasLaunchSession) await client.app.cancelTaskSignInWait(ref.taskId).catch(() => {})

    const ids = readDraft(ref).reviewItemIds ?? []
    const items = ids.length > 0 ? await queryClient.fetchQuery(reviewItemsQuery(client, ref.taskId)) : []
    if (attempt.aborted) return undefined
    const { text, reviewItemIds } = withoutSentComments(given, ids, items)
    if (text.trim() === '' && given.trim() !== '' && attachments.length === 0) {
      toast.error({ title: translate('changesOverlay.commentsAlreadySentStart') })
      return undefined
    }
    await restorePlace?.()
    if (attempt.aborted) return undefined
    // An earlier attempt may be under way, or have had no answer: what was changed since needs a session of its own.
    const { startIds: earlier } = readDraft(ref)
    const isTaken = cachedSessions(queryClient).some(({ id }) => id === earlier?.sessionId)
    if (earlier && isTaken) taskDrafts.keepUnsent(ref, earlier.sessionId)
    if (!isPinned) rememberLaunchChoice(agent)
    rememberSettings(ref)
    const startedFiles = updated.map(({ id }) => id)
    const said = { text: text.trim(), startedText, startedFiles, attachments, reviewItemIds }
    return startFromDraft(client, { ...said, strategy, place, repo, ref, agent, startedFrom, attempt })
  }

  const start = useMutation({
    async mutationFn(request: StartRequest) {
      const attempt = draftStarts.begin(ref)
      if (!attempt) return
      try {
        const sessionId = await run(request, attempt)
        if (sessionId === undefined) draftStarts.end(ref, attempt)
        else land(sessionId, attempt)
      } catch (err) {
        if (attempt.aborted) return
        draftStarts.end(ref, attempt)
        if (!isSeen()) reportUnseen(err as Error)
        throw err
      }
    },
  })

  /** The pane that would show it is gone, or rests unseen. */
  function reportUnseen(error: Error): void {
    toast.error({
      title: translate('taskAction.failed.startSession'),
      cause: error,
      context: { task: task?.name },
      actions: [
        {
          label: translate('taskDetail.wtDelete.openTask'),
          effect: 'leaves',
          onClick: () => revealTask({ taskId: ref.taskId }),
        },
      ],
    })
  }

  // The page was loaded anew while the session started, or never got the answer.
  const isStarting = useIsDraftStarting(ref)
  const { startIds } = readDraft(ref)
  const { data: session } = useAgentSessionById(startIds?.sessionId ?? '')
  const isSpawning = session?.state === 'spawning'
  const isThere = session !== undefined && !isSpawning
  const awaitAgent = useEffectEvent(() => {
    const { startIds: ids, startedText, text } = readDraft(ref)
    const attempt = ids && text === startedText && draftStarts.begin(ref)
    if (!attempt) return undefined
    attempt.addEventListener('abort', () => archiveDiscarded(client, ids.sessionId))
    return () => draftStarts.end(ref, attempt)
  })
  useEffect(() => (isSpawning ? awaitAgent() : undefined), [isSpawning])
  const takeOver = useEffectEvent(() => {
    // Another device has started it without what was written here.
    if (!startIds || taskDrafts.keepUnsent(ref, startIds.sessionId)) return
    const attempt = draftStarts.begin(ref)
    if (attempt) land(startIds.sessionId, attempt)
  })
  useEffect(() => {
    if (isThere && !isStarting) takeOver()
  }, [isThere, isStarting])
  return start
}
