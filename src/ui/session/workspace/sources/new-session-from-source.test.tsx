/*
 * Checks how a session that continues another one recovers when its start is refused.
 * `startRefused` opens a window with a single button, makes the fake back end refuse as told, and
 * presses the button. Each test then clears the obstacle by signing in, trusting or retrying, and
 * `expectSecondStart` checks the repeated attempt. The last test has no refusal and looks at the
 * options that are sent.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { agentPresetsKey } from '#common/agents/selection/launch-options.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import { noLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import { rememberLaunchChoice } from '#ui/agents/settings/stored-launch-choice.ts'
import { OpenAttemptContext, type OpenAttemptDialog } from '#ui/work/agents/attempt-dialog.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import type { NewSessionFromSourceRequest } from './new-session-from-source.ts'
import { useQueuedNewSessionFromSource } from './use-new-session-from-source.ts'

const careful = { id: 'careful', name: 'Careful', adapterId: 'claude-code', options: { modeId: 'plan' } }

/** Asks for a session that is refused at first. */
async function startRefused(...refusals: Error[]) {
  // Once the queued refusals are used up, a start succeeds and echoes the id it was given. That id
  // therefore comes from the page, not from the back end.
  const startSession = vi.fn<BackendClient['agent']['startSession']>(async ({ sessionId }) => ({ sessionId }) as never)
  // Each refusal applies to one call, in the order given: with two of them, the first and the
  // second start both fail.
  for (const refusal of refusals) startSession.mockRejectedValueOnce(refusal)
  const trustLocations = vi.fn<BackendClient['app']['trustLocations']>()
  const openSignIn = vi.fn<OpenAttemptDialog>()
  const onStarted = vi.fn<(sessionId: string) => void>()
  // Holds no `overrides`, so a mode that turns up in the start call must come from elsewhere, such
  // as a preset.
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
        getSettings: async () => [{ key: agentPresetsKey, value: JSON.stringify([careful]) }],
        trustLocations,
      },
      agent: { startSession },
    },
  })
  await page.getByRole('button', { name: 'Go on' }).click()
  return {
    startSession,
    openSignIn,
    trustLocations,
    expectSecondStart: async () => {
      await vi.waitFor(() => expect(startSession).toHaveBeenCalledTimes(2))
      // The second attempt has to send the same request, session id included. With a new id, a
      // first start that did succeed unnoticed would leave two sessions.
      const [[first], [second]] = startSession.mock.calls as [[object], [object]]
      expect(second).toEqual(first)
      // Two calls are expected although the first start was refused, so `onStarted` doesn't wait
      // for the back end's consent.
      expect(onStarted).toHaveBeenCalledTimes(2)
      return onStarted.mock.lastCall![0]
    },
  }
}

test('a conversation goes on with another account once that is signed in', async () => {
  const refusal = new CodedError('auth_failed', 'Claude Code requires authentication.')
  const { openSignIn, expectSecondStart } = await startRefused(refusal)
  await vi.waitFor(() => expect(openSignIn).toHaveBeenCalled())
  const [attempt] = openSignIn.mock.calls[0]!
  expect(attempt).toMatchObject({ prompt: { adapterId: 'claude-code' }, accountId: 'second' })
  // Stands for the end of the sign-in; the second start is expected without another press of the
  // button.
  attempt.onSignedIn?.()
  await expectSecondStart()
})

test('a conversation goes on in an untrusted repository once the person trusts that', async () => {
  const locations = [{ kind: 'repo', id: 'shop' }]
  const refusal = new CodedError('REPO_UNTRUSTED', 'It is not trusted.', { data: { locations } })
  const { trustLocations, expectSecondStart } = await startRefused(refusal)
  await page.getByRole('button', { name: 'Trust and try again' }).click()
  // The locations from the refusal's data have to arrive unchanged, as they say what the person
  // agreed to trust.
  expect(trustLocations).toHaveBeenCalledWith(locations)
  await expectSecondStart()
})

test('what was written follows a conversation whose new session had started without an answer', async () => {
  const source = sessionDrafts.draftOf('source')
  source.setText('And test it')
  const taken = new CodedError('session_id_taken', 'There is a session already')
  // The first answer is lost and the retry hears that the id is taken. Together they mean that the
  // first attempt did create the session, so the conversation goes on in it.
  const { expectSecondStart } = await startRefused(new ConnectionLostError(), taken)
  await page.getByRole('button', { name: 'Retry' }).click()
  const sessionId = await expectSecondStart()
  // The draft moves after the start, hence the polling. It must appear under the new session's id
  // and be gone from the source.
  await expect.poll(() => sessionDrafts.draftOf(sessionId).read().text).toBe('And test it')
  await expect.poll(() => source.read().text).toBe('')
})

test('the next agent runs with what its preset holds now, and not with what that held when it was last used', async () => {
  const agent = { adapterIdOverride: 'claude-code', accountId: 'second' }
  // The remembered choice says `bypassPermissions` while the stored preset says `plan`. The start
  // must carry `plan`, along with the preset's id.
  rememberLaunchChoice({ ...noLaunchOverrides, ...agent, modeId: 'bypassPermissions', presetId: careful.id })
  const { startSession } = await startRefused()
  await vi.waitFor(() => expect(startSession).toHaveBeenCalled())
  expect(startSession.mock.lastCall![0]).toMatchObject({ overrides: { modeId: 'plan' }, preset: { id: careful.id } })
})
