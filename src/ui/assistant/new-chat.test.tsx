import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { StartSessionResult } from '#common/session/start-request.ts'
import { openAskOrvane } from '#ui/foundation/assistant-panel.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import AssistantPanel from './assistant.flow.tsx'

test('a chat that is starting asks once, and disturbs nobody who has gone on elsewhere', async () => {
  const started = Promise.withResolvers<StartSessionResult>()
  const startPanelSession = vi.fn<(request: { sessionId: string }) => Promise<StartSessionResult>>()
  startPanelSession.mockReturnValue(started.promise)
  const agent = { id: 'custom:ada', name: 'Ada', enabled: true, installed: true } as AgentListEntry
  await openTestWindow({
    pages: { dashboard: AssistantPanel },
    client: {
      app: { listTasks: async () => [] },
      agent: {
        startPanelSession,
        listAdapters: async () => [agent],
        listClaudeAccounts: async () => [],
        listSessions: async () => [],
        listArchivedPanelSessions: async () => [],
        getAdapterAuthStatus: async () => ({ authenticated: true }),
        getAdapterCapabilities: async () => null,
        refreshAdapterCapabilities: async () => null,
        getAgentDefaults: async () => null,
        refreshDefaultEffort: async () => {},
      } as never,
    },
  })
  const panel = page.getByRole('complementary', { name: 'Ask Orvane' })
  const question = panel.getByRole('textbox', { name: 'Question for Orvane' })
  openAskOrvane({ sessionId: null })
  await expect.element(panel.getByRole('button', { name: /Ada/ })).toBeVisible()
  await question.fill('Where am I?')
  await panel.getByRole('button', { name: 'Ask', exact: true }).click()
  await expect.poll(() => startPanelSession.mock.calls.length).toBe(1)

  openAskOrvane({ sessionId: 'another' })
  await expect.element(question).not.toBeInTheDocument()
  openAskOrvane({ sessionId: null })
  await expect.element(panel.getByText('Starting Ada…')).toBeVisible()
  await panel.getByRole('button', { name: 'Close Ask Orvane' }).click()

  started.resolve({ sessionId: 'new' } as StartSessionResult)
  const { sessionId } = startPanelSession.mock.calls[0]![0]
  const storedPanel = () => JSON.parse(localStorage.getItem('orvane.askOrvane')!) as unknown
  await expect.poll(storedPanel).toMatchObject({ open: false, chatId: sessionId })
  openAskOrvane({ sessionId: null })
  await expect.element(question).not.toHaveTextContent('Where am I?')
})
