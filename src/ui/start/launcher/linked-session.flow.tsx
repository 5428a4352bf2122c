/*
 * Opens a new session in an existing task from a link's data, after the person has seen the prompt
 * and the place. The shared start form collects agent, prompt and attachments, and the mutation
 * here adds the task and place from the link and calls the backend. Its error goes back into the
 * form as `failure`. The prompt lives in a draft named after the task and the link's text, so
 * edits outlast the dialog.
 */
import { useMutation } from '@tanstack/react-query'
import { FolderGit2, ShieldQuestion } from 'lucide-react'
import { useEffect } from 'react'
import { Dialog, DialogContent, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { PathLabel } from '#ui/components/primitives/text/path-label.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useRevealTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { sessionDrafts, type PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import type { FlowProps } from '#ui/shell/frame/flows.ts'
import { StartForm, type StartValues } from '../form/start-form.tsx'
import { useTasks } from '../sessions.ts'
import styles from './launcher.module.css'

/** Shows the prompt and the place of a session that a link asks for. Only the person starts it. */
export default function LinkedSessionDialog({ session, onClose }: FlowProps['linked-session']) {
  const { taskId, repoId, worktreeId, worktreePath, prompt } = session
  const t = useTranslation()
  const { agent } = useBackendClient()
  const revealTask = useRevealTask()
  // Undefined until the tasks have loaded or when none has this id; the title then does without a
  // name.
  const taskName = useTasks().data?.find(({ id }) => id === taskId)?.name
  const draft = useLinkedDraft(taskId, prompt)

  const start = useMutation({
    // The form reports an empty folder, because its place is `given`. It is taken out here so that
    // it doesn't travel along with the real `worktreePath`.
    async mutationFn({ folder: _folder, prompt: initialPrompt, ...launch }: StartValues) {
      // Made on this side and returned, so `onStarted` can reveal this very session.
      const sessionId = crypto.randomUUID()
      // The repository id goes along only with a worktree id. Without one, the path alone names
      // the place.
      const place = { worktreePath, ...(worktreeId && { repoId, worktreeId }) }
      await agent.startSession({
        ...launch,
        ...place,
        sessionId,
        taskId,
        initialPrompt,
        initialPromptId: crypto.randomUUID(),
      })
      return sessionId
    },
  })

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        aria-describedby={undefined}
        className={styles.panel}
        onOpenAutoFocus={(event) => {
          // A key that was meant for something else must not start anything.
          event.preventDefault()
          ;(event.currentTarget as HTMLElement).focus()
        }}
        onEscapeKeyDown={(event) => {
          // With an open suggestion list in focus, Escape closes the list and leaves the dialog
          // open.
          if (document.activeElement?.ariaExpanded === 'true') event.preventDefault()
        }}
      >
        <DialogTitle>
          {taskName ? t('deepLink.newSession.titleNamed', { task: taskName }) : t('deepLink.newSession.title')}
        </DialogTitle>
        {session.start && (
          <NoticeCard tone="warning" icon={ShieldQuestion} title={t('deepLink.newSession.confirm')}>
            <p>{t('start.confirm.body')}</p>
          </NoticeCard>
        )}
        <StartForm
          draft={draft}
          source={undefined}
          folder="given"
          failure={start.isError ? { error: start.error, adapterId: start.variables.adapterId } : undefined}
          isStarting={start.isPending}
          takesFocus={prompt === ''}
          onStart={start.mutateAsync}
          onStarted={(sessionId) => {
            // Closes before revealing, so that the session doesn't appear under the dialog.
            onClose()
            revealTask({ taskId, sessionId })
          }}
        >
          <div className={styles.fact}>
            <FolderGit2 aria-label={t('start.place')} />
            <PathLabel path={worktreePath} />
          </div>
        </StartForm>
      </DialogContent>
    </Dialog>
  )
}

/** Begins with the link's prompt, which is stored only once the person has changed it. The same link finds it so again. */
function useLinkedDraft(taskId: string, prompt: string | undefined): PromptDraft {
  // The prompt is part of the key, so two links to task `t` with `Mend the login` and `Delete it
  // all` have separate drafts. A link without a prompt shares its key with an empty one.
  const draft = sessionDrafts.draftOf(`linked-session:${taskId}:${prompt ?? ''}`)
  useEffect(() => {
    if (!prompt) return
    // Waits for the stored draft, since before that an empty text could just mean not loaded yet.
    // Text found there wins over the link's prompt, which keeps the person's changes.
    void draft.loaded.then(() => {
      if (draft.read().text === '') draft.setText(prompt, { shown: true })
    })
  }, [draft, prompt])
  return draft
}
