/*
 * Runs the hooks for session actions in a browser against a fake back end, and checks what they
 * send, which notices appear and what becomes of the cache. `useAction` mounts a hook beside the
 * toast host and the host of the question about stopping agents, so a test can read and click what
 * a person would see. Each call of it makes a new query client and a new fake client, while the
 * toasts and the list of terminal listeners belong to their modules and are shared by the tests.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { toast as store } from 'sonner'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { renderHook } from 'vitest-browser-react'
import { CodedError } from '#common/server/coded-error.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { BackendClientProvider, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import stopAgents from '#ui/shell/hosts/stop-agents.host.tsx'
import { ToastHost } from '#ui/shell/toasts/toast-host.tsx'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { useContinueSessionAs, useSwitchSessionStrategy } from './continuation.ts'
import { useReconnectSession, useRestartSession, useRestoreArchivedSession, useStopSession } from './lifecycle.ts'
import { useMarkSessionUnread } from './seen.ts'
import { useSetSessionMode } from './settings.ts'
import { terminalReplacements } from './terminal-replacement.ts'
import { useRetryTurnNow, useStopBackgroundTask } from './turns.ts'

type Agent = BackendClient['agent']
const sessionId = 's'

/** A hook's mutation, with a back end that answers as it is told. */
async function useAction<Variables>(
  hook: () => { mutateAsync: (variables: Variables) => Promise<unknown> },
  agent: Record<string, unknown>,
) {
  // The toasts live outside React, so those of an earlier test could otherwise still be counted in
  // this one.
  store.dismiss()
  const queryClient = createPageQueryClient()
  // The restart test expects this `terminalId` as the terminal that is being replaced.
  queryClient.setQueryData(queryKeys.agentSessions(), [{ id: sessionId, strategy: 'terminal', terminalId: 'old' }])
  const client = fakeClient({
    agent,
    app: { getSettings: async () => [] },
    events: createEventHub().events,
  })
  const { result } = await renderHook(hook, {
    wrapper: ({ children }) => (
      <QueryClientProvider client={queryClient}>
        <BackendClientProvider value={client}>
          {children}
          <stopAgents.Component />
          <ToastHost />
        </BackendClientProvider>
      </QueryClientProvider>
    ),
  })
  // `result.current` is read at each call, so a second run uses the mutation of the latest render.
  // Rejections are swallowed, which is why the tests judge a failure by notices and calls.
  return { queryClient, run: (variables: Variables) => result.current.mutateAsync(variables).catch(() => {}) }
}

// Without options the second argument has to be `undefined`; an empty object would not match.
test.each([
  { options: {}, sent: [sessionId, undefined] },
  { options: { force: true }, sent: [sessionId, { force: true }] },
])('a stop sends only the options that are set: $sent', async ({ options, sent }) => {
  const stopSession = vi.fn<Agent['stopSession']>().mockResolvedValue(undefined)
  const { run } = await useAction(useStopSession, { stopSession })
  await run({ sessionId, ...options })
  expect(stopSession).toHaveBeenCalledWith(...sent)
})

test('terminals hear of a restart before it begins, and how it ends', async () => {
  // The listener and the fake request write to the same list, so it shows their order relative to
  // each other.
  const order: string[] = []
  const restartSession = vi.fn<Agent['restartSession']>(async () => void order.push('restart'))
  const forget = terminalReplacements.add(({ kind, replacing, done }) => {
    order.push(`${kind} ${replacing}`)
    void done.then(() => order.push('done'))
  })
  const { run } = await useAction(useRestartSession, { restartSession })
  // `reloadEnv` gets a value that isn't a boolean, and the request below must go out without it.
  await run({ sessionId, reloadEnv: 'yes' as unknown as boolean })
  // Waits, since the callback on `done` may run only after `run` has resolved.
  await vi.waitFor(() => expect(order).toEqual(['restarting old', 'restart', 'done']))
  expect(restartSession).toHaveBeenCalledWith(sessionId, { unlessAtWork: true })
  // The listener would otherwise stay registered and hear the restarts of the tests that follow.
  forget()
})

/**
 * A function rather than one ready promise: each call rejects anew, and nothing is rejected before
 * a call.
 */
const busy = () => Promise.reject(new CodedError('session_busy', 'Busy'))

test('a restart cuts off an agent at work only when the person says so', async () => {
  // Refuses as long as the request spares an agent at work, and succeeds once that option is gone.
  const restartSession = vi.fn<Agent['restartSession']>(async (_id, options) =>
    options?.unlessAtWork ? busy() : undefined,
  )
  const { run } = await useAction(useRestartSession, { restartSession })
  const question = page.getByRole('alertdialog', { name: 'Restart the agent?' })
  // The requests are counted over both rounds. Cancelling leaves the one that was refused; the
  // second round adds another refused one and the one that goes through, 1 + 2 = 3.
  for (const [answer, requests] of [
    ['Cancel', 1],
    ['Restart', 3],
  ] as const) {
    // Not awaited before the click, because the restart itself waits for the answer to the
    // question.
    const restarted = run({ sessionId })
    await question.getByRole('button', { name: answer }).click()
    await restarted
    expect(restartSession).toHaveBeenCalledTimes(requests)
    await expect.element(question).not.toBeInTheDocument()
  }
  // Cancelling is an answer and not a failure, so neither round may leave a notice.
  expect(page.getByText('Unable to restart the session').elements()).toHaveLength(0)
})
const shown = (text: string) => expect.element(page.getByText(text)).toBeVisible()

test('whoever asks may settle a busy session, but not one whose work was to be stopped', async () => {
  // True means that the caller has settled the refusal, so the hook shows no notice of its own.
  const onBusy = vi.fn<() => boolean>(() => true)
  const { run } = await useAction(() => useSwitchSessionStrategy({ onBusy }), { switchSessionStrategy: busy })
  await run({ sessionId, strategy: 'acp' })
  expect(onBusy).toHaveBeenCalledOnce()
  expect(page.getByText('Unable to switch the session').elements()).toHaveLength(0)
  // With `stopLiveWork` a busy session is an ordinary failure: the notice appears, and the count
  // of `onBusy` calls stays at one.
  await run({ sessionId, strategy: 'acp', stopLiveWork: true })
  await shown('Unable to switch the session')
  expect(onBusy).toHaveBeenCalledOnce()
})

test('another account tells how many messages go on with it', async () => {
  const continueSessionAs = vi.fn<() => Promise<object>>().mockResolvedValue({ releasedHeldPrompts: 2 })
  const { run } = await useAction(useContinueSessionAs, { continueSessionAs })
  await run({ sessionId, accountId: 'a', login: 'robin' })
  await shown('2 waiting messages are being sent')
  // `login` stays on the page, and the third argument is `undefined` when no option is set.
  expect(continueSessionAs).toHaveBeenCalledWith(sessionId, 'a', undefined)
})

test('a setting that fails twice leaves one notice', async () => {
  const { queryClient, run } = await useAction(useSetSessionMode, {
    setSessionMode: () => Promise.reject(new Error('No')),
  })
  await run({ sessionId, modeId: 'm' })
  await run({ sessionId, modeId: 'm' })
  // Both failures have to share one notice; separate ones would make the length 2.
  await expect.poll(() => page.getByText('Unable to change the mode').elements()).toHaveLength(1)
  // The failure also marks the cached sessions as out of date, so they can be read again.
  expect(queryClient.getQueryState(queryKeys.agentSessions())?.isInvalidated).toBe(true)
})

test('a person learns once that sessions could not be marked as unread', async () => {
  const markSessionUnread = () => Promise.reject(new Error('The disk is full'))
  const { run } = await useAction(useMarkSessionUnread, { markSessionUnread })
  await run({ sessionId })
  // Another session on purpose: the single notice holds across sessions, not for each one.
  await run({ sessionId: 'other' })
  await expect.poll(() => page.getByText('Unable to mark the session as unread').elements()).toHaveLength(1)
})

test('a session that is gone is put away without a failure', async () => {
  const closeSession = vi.fn<Agent['closeSession']>().mockResolvedValue(undefined)
  // The error's code marks the session as gone. The hook then closes it and says so, instead of
  // reporting a failed return.
  const gone = () => Promise.reject(new CodedError('session_not_found', 'No session'))
  const { run } = await useAction(() => useReconnectSession(gone), { closeSession })
  await run({ sessionId })
  await shown('This session no longer exists')
  expect(closeSession).toHaveBeenCalledWith(sessionId)
  expect(page.getByText('Resume failed').elements()).toHaveLength(0)
})

test('the notice of a failed return goes with the next try', async () => {
  // Rejects only the first time. After that the bare mock returns `undefined`, which counts as a
  // success.
  const reconnect = vi.fn<() => Promise<void>>().mockRejectedValueOnce(new Error('The folder is gone'))
  const { run } = await useAction(() => useReconnectSession(reconnect), {})
  await run({ sessionId })
  await shown('Resume failed')
  await run({ sessionId })
  await expect.poll(() => page.getByText('Resume failed').elements()).toHaveLength(0)
})

// An ordinary error is shown with its own message. For the code `session_restore_refused` the page
// has its own words, and the message 'x' is not what the test looks for.
test.each([
  { error: new Error('The disk is full'), text: 'The disk is full' },
  { error: new CodedError('session_restore_refused', 'x'), text: 'Something of it is still in use.' },
])('whoever restores a session learns why it failed: $text', async ({ error, text }) => {
  const { run } = await useAction(useRestoreArchivedSession, { restoreSession: () => Promise.reject(error) })
  await run({ sessionId })
  await shown('Unable to restore the session')
  await expect.element(page.getByText(text)).toBeVisible()
})

// Both back ends resolve, one with `{ retried: false }` and the other with `false`, so the hooks
// must look at the answer and not only wait for a rejection.
test.each([
  {
    hook: useRetryTurnNow,
    agent: { retryTurnNow: async () => ({ retried: false }) },
    title: 'Unable to retry the turn',
  },
  {
    hook: useStopBackgroundTask,
    agent: { stopBackgroundTask: async () => false },
    title: 'Unable to stop the background work',
  },
])('an answer that nothing was done is a failure: $title', async ({ hook, agent, title }) => {
  // The cast gives both hooks one type, so a single call can serve the whole table.
  const { run } = await useAction(hook as typeof useStopBackgroundTask, agent)
  await run({ sessionId, taskId: 't' })
  await expect.element(page.getByText(title)).toBeVisible()
})
