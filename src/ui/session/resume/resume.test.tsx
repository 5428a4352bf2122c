/*
 * Checks in a rendered view which calls reach the agent, and in what order, when an archived
 * session is resumed. The first test runs one resume as three cases: all goes well, an option is
 * refused, or the restore fails. The second checks that a mode picked on the card before the
 * resume is the one restored.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { FakeRequests } from '#ui/foundation/client/testing/fake-client.ts'
import '#ui/shell/theme/base.css'
import { renderView, sessionOf } from '#ui/session/view/testing/test-view.tsx'
import { ArchivedTerminalSession } from './archived-session.tsx'

const overrides = { modeId: 'plan', configOverrides: { effort: 'high', fast: true } }
/**
 * The full order of calls. Taking out index 3 leaves "restore", "mode plan", "effort high",
 * "start": the refused option was tried, the one after it was not, and the agent still starts.
 */
const asItWas = ['restore', 'mode plan', 'effort high', 'fast true', 'start']

test.each([
  { name: 'comes back as it was', fails: undefined, calls: asItWas },
  {
    name: 'goes on without the options after one that is refused',
    fails: 'effort high',
    calls: asItWas.toSpliced(3, 1),
  },
  { name: 'that is gone is not started', fails: 'restore', calls: ['restore'] },
])('an archived session $name', async ({ fails, calls }) => {
  const heard: string[] = []
  const hear = async (call: string) => {
    // Recorded before the error is thrown, so the refused call is in the list as well.
    heard.push(call)
    if (call === fails) throw new Error('Refused')
  }
  // The task is needed because the card asks for archived sessions only by task.
  const session = sessionOf({ archived: true, state: 'terminated', taskId: 't' })
  const archived = { sessionId: session.id, archivedAt: '2026-01-01T10:00:00Z', accountId: null, overrides }
  const agent: FakeRequests['agent'] = {
    listArchivedForTask: async () => [archived as unknown as ArchivedSession],
    restoreSession: () => hear('restore'),
    setSessionMode: (_id, modeId) => hear(`mode ${modeId}`),
    setSessionConfigOption: (_id, option, value) => hear(`${option} ${value}`),
    reconnectSession: (async () => hear('start')) as never,
  }
  await renderView({ session, agent, draw: (shown) => <ArchivedTerminalSession session={shown} /> })
  // This line needs the archive date, so it shows that the list has arrived. An earlier click
  // would resume without the overrides.
  await expect.element(page.getByText(/^Archived .+ ago$/)).toBeVisible()
  const resume = page.getByRole('button', { name: 'Resume' })
  await resume.click()
  await vi.waitFor(() => expect(heard).toEqual(calls))
  // The button must leave its pending state in all three cases, including the failed restore.
  await expect.element(resume).not.toHaveAttribute('aria-disabled', 'true')
})

test('an archived session goes on with what the person picks for it', async () => {
  const availableModes = ['Ask', 'Plan'].map((name) => ({ id: name.toLowerCase(), name }))
  const session = sessionOf({ archived: true, state: 'terminated', taskId: 't', availableModes, currentModeId: 'ask' })
  // Acts as the backend's store: the fake `setSessionMode` writes the picked mode into it.
  const archived = { sessionId: session.id, accountId: null, overrides: { modeId: 'ask' } }
  const setSessionMode = vi.fn<BackendClient['agent']['setSessionMode']>(async (_id, modeId) => {
    archived.overrides = { modeId }
  })
  const agent: FakeRequests['agent'] = {
    // A copy for each request, so the page sees a changed mode only by reading the list again, as
    // with a real backend.
    listArchivedForTask: async () => [structuredClone(archived) as unknown as ArchivedSession],
    restoreSession: async () => {},
    setSessionMode,
    reconnectSession: (async () => {}) as never,
  }
  await renderView({ session, agent, draw: (shown) => <ArchivedTerminalSession session={shown} /> })
  await page.getByRole('button', { name: 'Mode: ' }).click()
  await page.getByRole('option', { name: 'Plan' }).click()
  // The first call comes from the pick itself; the resume must not begin before it.
  await vi.waitFor(() => expect(setSessionMode).toHaveBeenCalledTimes(1))
  await page.getByRole('button', { name: 'Resume' }).click()
  // The second call comes from the resume, and must carry "plan" instead of the "ask" stored at
  // first.
  await vi.waitFor(() => expect(setSessionMode).toHaveBeenCalledTimes(2))
  expect(setSessionMode).toHaveBeenLastCalledWith(session.id, 'plan')
})
