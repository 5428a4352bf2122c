import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { FakeRequests } from '#ui/foundation/client/testing/fake-client.ts'
import '#ui/shell/theme/base.css'
import { renderView, sessionOf } from '#ui/session/view/testing/test-view.tsx'
import { ArchivedSessionCard } from './resume-card.tsx'

const overrides = { modeId: 'plan', configOverrides: { effort: 'high', fast: true } }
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
    heard.push(call)
    if (call === fails) throw new Error('Refused')
  }
  const session = sessionOf({ archived: true, state: 'terminated', taskId: 't' })
  const archived = { sessionId: session.id, archivedAt: '2026-01-01T10:00:00Z', accountId: null, overrides }
  const agent: FakeRequests['agent'] = {
    listArchivedForTask: async () => [archived as unknown as ArchivedSession],
    restoreSession: () => hear('restore'),
    setSessionMode: (_id, modeId) => hear(`mode ${modeId}`),
    setSessionConfigOption: (_id, option, value) => hear(`${option} ${value}`),
    reconnectSession: (async () => hear('start')) as never,
  }
  await renderView({ session, agent, draw: (shown) => <ArchivedSessionCard session={shown} /> })
  await expect.element(page.getByText(/^Archived .+ ago$/)).toBeVisible()
  const resume = page.getByRole('button', { name: 'Resume' })
  await resume.click()
  await vi.waitFor(() => expect(heard).toEqual(calls))
  await expect.element(resume).not.toHaveAttribute('aria-disabled', 'true')
})
