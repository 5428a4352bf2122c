import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { CodedError } from '#common/server/coded-error.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { OpenAttemptContext, type OpenAttemptDialog } from '#ui/session/resume/attempt-dialog.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import type { NewSessionFromSourceRequest } from './new-session-from-source.ts'
import { useQueuedNewSessionFromSource } from './use-new-session-from-source.ts'

test('a conversation goes on with another account once that is signed in', async () => {
  const startSession = vi
    .fn<BackendClient['agent']['startSession']>()
    .mockRejectedValueOnce(new CodedError('auth_failed', 'Claude Code requires authentication.'))
    .mockImplementation(async ({ sessionId }) => ({ sessionId }) as never)
  const openSignIn = vi.fn<OpenAttemptDialog>()
  const onStarted = vi.fn<(sessionId: string) => void>()
  const request = { sourceSessionId: 'source', adapterId: 'claude-code', accountId: 'second' }

  function Start() {
    const start = useQueuedNewSessionFromSource('task', onStarted)
    return <button onClick={() => start(request as NewSessionFromSourceRequest)}>Go on</button>
  }
  await openTestWindow({
    pages: {
      dashboard: () => (
        <OpenAttemptContext value={openSignIn}>
          <Start />
        </OpenAttemptContext>
      ),
    },
    client: {
      app: {
        listTasks: async () => [{ id: 'task', name: 'Cart' } as TaskSummary],
        listTaskResources: async () => [],
        getRepos: async () => [],
      },
      agent: { startSession },
    },
  })
  await page.getByRole('button', { name: 'Go on' }).click()
  await vi.waitFor(() => expect(openSignIn).toHaveBeenCalled())
  const [attempt] = openSignIn.mock.calls[0]!
  expect(attempt).toMatchObject({ prompt: { adapterId: 'claude-code' }, accountId: 'second' })
  attempt.onSignedIn?.()
  await vi.waitFor(() => expect(startSession).toHaveBeenCalledTimes(2))
  const [[first], [second]] = startSession.mock.calls as [[object], [object]]
  expect(second).toEqual(first)
  expect(onStarted).toHaveBeenCalledTimes(2)
})
