import { useMutation, useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useRef } from 'react'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { StartedFrom } from '#common/tasks/launch.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { emptyDraft, type ComposerDraft } from '#ui/foundation/drafts/composer-draft.ts'
import { rememberDraftSettings } from '#ui/foundation/drafts/draft-tabs.ts'
import { keyOf, type DraftRef } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { useFileAccess } from '#ui/session/composer/attachments/file-access.ts'
import { linkAttacherOf } from '#ui/session/composer/attachments/pasted-task-links.ts'
import { uploadPromptAttachments } from '#ui/session/composer/attachments/upload-attachments.ts'
import { createAttachmentUploader } from '#ui/session/composer/attachments/uploader.ts'
import type { PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { useAgentSessionById } from '#ui/session/data/roster.ts'
import { rememberLaunchChoice } from '#ui/session/data/stored-launch-choice.ts'
import { reviewItemsQuery } from '#ui/session/transcript/requests/reviews/review-items.ts'
import { draftStarts } from './draft-starts.ts'
import { withoutSentComments } from './sent-comments.ts'
import { startFromDraft, type DraftPlace, type DraftStart } from './start-from-draft.ts'

interface StartOptions {
  ref: DraftRef
  prompt: PromptDraft
  startedFrom: StartedFrom
  /** An earlier session of the task still waits for a sign-in, and would start beside this one. */
  awaitsSignIn: boolean
  onLanded: (sessionId: string, attempt: AbortSignal) => void
}

export interface StartRequest {
  /** What the agent is told, in place of what stands in the draft. */
  text: string
  agent: DraftStart['agent']
  strategy: SessionStrategy | undefined
  place: DraftPlace | undefined
  repo: Pick<RepoRecord, 'id' | 'path'> | undefined
}

const readDraft = (ref: DraftRef): ComposerDraft => taskDrafts.local.read(keyOf(ref)) ?? emptyDraft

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
  const isMounted = useRef(false)
  useEffect(() => {
    isMounted.current = true
    return () => void (isMounted.current = false)
  }, [])

  const land = useEffectEvent((sessionId: string, attempt: AbortSignal) => {
    pageLog('task-launch', 'session landed', { sessionId, taskId: ref.taskId, via: 'draft-start-resolved' })
    onLanded(sessionId, attempt)
  })

  /** Nothing for files that could not be uploaded; a toast has told why. */
  async function upload(): Promise<PromptAttachment[] | undefined> {
    const uploader = { ...createAttachmentUploader(client, access), attachLink: linkAttacherOf(client, ref.taskId) }
    const target = { kind: 'task', taskId: ref.taskId } as const
    const uploaded = await uploadPromptAttachments(prompt.read().attachments, target, uploader).catch(() => undefined)
    // They are not uploaded again when the start fails.
    if (uploaded) prompt.setAttachments(uploaded.updated)
    return uploaded?.attachments
  }

  const start = useMutation({
    async mutationFn({ text: given, agent, ...place }: StartRequest) {
      const attachments = await upload()
      if (!attachments) return
      if (awaitsSignIn) await client.app.cancelTaskSignInWait(ref.taskId).catch(() => {})

      const ids = readDraft(ref).reviewItemIds ?? []
      const items = ids.length > 0 ? await queryClient.fetchQuery(reviewItemsQuery(client, ref.taskId)) : []
      const { text, reviewItemIds } = withoutSentComments(given, ids, items)
      if (text.trim() === '' && given.trim() !== '' && attachments.length === 0) {
        toast.error({ title: translate('changesOverlay.commentsAlreadySentStart') })
        return
      }
      const attempt = draftStarts.begin(ref)
      if (!attempt) return
      rememberLaunchChoice(agent)
      rememberSettings(ref)
      const request = { ...place, ref, agent, text: text.trim(), attachments, reviewItemIds, startedFrom, attempt }
      try {
        const sessionId = await startFromDraft(client, request)
        if (sessionId === undefined) return
        if (isMounted.current) return land(sessionId, attempt)
        // The person has left the task: the session stands in the draft's place when they come back.
        if (!draftStarts.isStarting(ref, attempt)) return
        draftStarts.end(ref, attempt)
        taskDrafts.remove(ref)
      } catch (err) {
        draftStarts.end(ref, attempt)
        throw err
      }
    },
  })

  // The page was closed while the session started, or never got the answer.
  const { startIds } = readDraft(ref)
  const { data: session } = useAgentSessionById(startIds?.sessionId ?? '')
  const isThere = session !== undefined && session.state !== 'spawning'
  const takeOver = useEffectEvent(() => {
    const attempt = draftStarts.begin(ref)
    if (attempt && startIds) land(startIds.sessionId, attempt)
  })
  useEffect(() => {
    if (isThere) takeOver()
  }, [isThere, start.isError])
  return start
}
