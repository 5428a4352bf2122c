/*
 * Connects a session's composer to `useChatSending`. Plain sending and interrupting go through one
 * wrapper, which scrolls the transcript, reports a failed sign-in and passes the answer or the
 * error on. Review comments that are held in the view are built into the prompt's text, and can be
 * taken out of it again. The names for toasts come from data that other parts of the page have
 * loaded.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import type { SessionRecord } from '#common/session/record.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { ToastContext } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import type { PromptRequest } from '#ui/session/composer/sending/chat-sender.ts'
import { useChatSending, type ChatSending } from '#ui/session/composer/sending/use-chat-sending.ts'
import { buildReviewPrompt, withoutComments } from '#ui/session/transcript/requests/reviews/review-prompt.ts'
import type { HeldReviewItems } from '#ui/session/transcript/requests/reviews/use-held-review-items.ts'
import { useReadingPreferences } from '#ui/session/transcript/rows/list/reading-preferences.ts'
import { useScrollControls } from '#ui/session/transcript/rows/scroll-controls.ts'
import { markInterruption } from '#ui/session/transcript/rows/interruptions.ts'
import { cachedStream } from '#ui/session/transcript/stream/history/live-stream.ts'
import { repoWorktreesQuery, useRepositoryList } from '#ui/work/tasks/places.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'
import { useInterruptAndSend, useSendPrompt } from '../actions/prompts.ts'
import { takesPrompts } from '../cards/facts-of-session.ts'
import { sendFailureMessage } from '../failures/failure-texts.ts'
import { isTurnActive } from '../status/session-facts.ts'

/** Sets up how the view's composer sends prompts. */
export function useViewSending(
  session: SessionRecord,
  { items: comments, hold, release, listSentWith }: HeldReviewItems,
  onAuthRequired: ((session: SessionRecord) => void) | undefined,
): ChatSending {
  const { mutateAsync: sendPrompt } = useSendPrompt()
  const { mutateAsync: interruptAndSend } = useInterruptAndSend()
  const { scrollToBottom } = useScrollControls()
  const { followsAnswer } = useReadingPreferences()
  const queryClient = useQueryClient()
  const turnActive = isTurnActive(session)
  // `isNext` tells whether the prompt is up next instead of waiting behind a running turn. An
  // interruption always is; a plain prompt only if no turn was active at this render. During a
  // turn, plain sending therefore leaves the reader's scroll position alone.
  const send =
    (request: (prompt: PromptRequest) => Promise<unknown>, isNext: boolean) => async (prompt: PromptRequest) => {
      // A reader further up is led to their own words, and to what comes of them.
      if (isNext) scrollToBottom()
      try {
        const answer = await request(prompt)
        // Where the end isn't followed, the view still stands above the new words.
        if (isNext && !followsAnswer) scrollToBottom()
        return answer
      } catch (err) {
        // Asking for a new sign-in doesn't settle the failure: the error is thrown on, so the
        // composer's promise still rejects.
        if (err instanceof CodedError && err.code === 'auth_failed') onAuthRequired?.(session)
        throw err
      }
    }
  return useChatSending({
    toastContext: useToastContext(session),
    onInterrupt() {
      // The cache is read at the moment of the interruption, not at render. The last prompt by a
      // user gets the mark; without a cached stream nothing is marked.
      const rows = cachedStream({ queryClient, sessionId: session.id })?.messages ?? []
      const running = rows.findLast(({ type }) => type === 'user')
      if (running) markInterruption(running.id)
    },
    session,
    accepting: takesPrompts(session),
    canInterrupt: turnActive,
    sendPrompt: send(sendPrompt, !turnActive),
    interruptAndSend: send(interruptAndSend, true),
    describeFailure: (error, restored) => sendFailureMessage(error, translate, session.adapterName, restored),
    reviewComments: {
      hold,
      release,
      // Building uses the comments held now, while `takeOut` looks up those that went with the
      // given prompts, since the held ones may have changed in between.
      build: (text) => buildReviewPrompt(text, comments, session.worktreePath),
      takeOut: (text, promptIds) => withoutComments(text, listSentWith(promptIds), session.worktreePath),
    },
  })
}

/** The names of the session's task, repository and branch, for notices that are read elsewhere. */
function useToastContext({ repoId, taskId, worktreeId }: SessionRecord): ToastContext {
  const { data: task } = useTask(taskId)
  const client = useBackendClient()
  const { data: repos } = useRepositoryList({ enabled: false })
  const repo = repos?.find(({ id }) => id === repoId)
  // Hooks have to run on each render, even while no repository is found. With `enabled: false` the
  // query doesn't fetch by itself, so the branch is undefined until the worktrees are in the
  // cache.
  const { data: worktrees } = useQuery({
    ...repoWorktreesQuery(client, repo ?? { id: '', path: '' }),
    enabled: false,
  })
  return {
    task: task?.name,
    repo: repo?.name,
    branch: worktrees?.find(({ id }) => id === worktreeId)?.branch ?? undefined,
  }
}
