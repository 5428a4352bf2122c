/*
 * Chooses between a session, a loading or gone notice, and the start form, from the search
 * parameters, the session list and the state of the start mutation. The mutation lives here rather
 * than in the form, so its pending and failed states also steer what is shown.
 */
import { useSearch } from '@tanstack/react-router'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { FormPage, StartForm } from './form/start-form.tsx'
import { newSessionDraft } from './new-session-draft.ts'
import { GonePage, SessionPage } from './session-page.tsx'
import { useSessions } from './sessions.ts'
import { StartLayout } from './start-layout.tsx'
import { useStartingSession } from './starting-session.ts'

/** One session that belongs to no task, or the form that starts another. */
export default function DashboardPage() {
  const t = useTranslation()
  // Undefined when the current route is not the dashboard, instead of an error.
  const search = useSearch({ from: '/dashboard', shouldThrow: false })
  const { data: sessions, isPending } = useSessions()
  const start = useStartingSession()

  function renderContent() {
    // Another page is shown. A session that stayed here unseen would count as read.
    if (!search) return null
    const session = sessions?.find(({ id }) => id === search.session)
    if (session) return <SessionPage session={session} />
    // The search can name a session that the list does not have yet, such as one still being
    // started. It is called gone only when neither the list nor a start is pending.
    if (search.session) {
      return isPending || start.isPending ? (
        <LoadingStatus label={t('common.loading')} />
      ) : (
        <GonePage title={t('session.gone')} />
      )
    }
    // After a failed start the form begins again with the values that were sent, ahead of any
    // source session.
    const failed = start.isError ? start.variables : undefined
    const { account: accountId = null, agent: adapterId, from } = search
    const source = sessions?.find(({ id }) => id === from)
    // With from 's1' and agent 'b', the form begins with the values of s1 but agent b. The new
    // session is linked to s1 only if b is still chosen on submit; with another agent it starts
    // without that conversation and account.
    return (
      <FormPage heading={t('chat.emptyState.title')}>
        <StartForm
          draft={newSessionDraft}
          source={failed ?? (source && adapterId ? { ...source, adapterId } : source)}
          folder="required"
          failure={start.isError ? { error: start.error, adapterId: start.variables.adapterId } : undefined}
          isStarting={start.isPending}
          onStart={({ folder, prompt, ...request }) =>
            start.mutateAsync({
              ...request,
              // Another agent hears what was said before.
              ...(source && adapterId === request.adapterId && { accountId, sourceSessionId: source.id }),
              sessionId: crypto.randomUUID(),
              worktreePath: folder,
              initialPrompt: prompt,
              initialPromptId: crypto.randomUUID(),
            })
          }
        />
      </FormPage>
    )
  }
  return <StartLayout shownId={search?.session}>{renderContent()}</StartLayout>
}
