/*
 * Runs the assistant panel in a browser against a fake client and follows a question from the
 * composer until its chat takes over. Most tests hold a request open with a promise that they
 * settle themselves, so that they can write, switch chats or close the panel while it is under
 * way. Drafts, the stored start and the panel's state live outside the component, so the tests
 * read and write them directly.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { StartSessionResult } from '#common/session/start-request.ts'
import { askOrvaneDraft, openAskOrvane } from '#ui/foundation/assistant-panel.ts'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import AssistantPanel from './assistant.flow.tsx'

const panel = page.getByRole('complementary', { name: 'Ask Orvane' })
const question = panel.getByRole('textbox', { name: 'Question for Orvane' })

const agent = { id: 'custom:ada', name: 'Ada', enabled: true, installed: true } as AgentListEntry

/**
 * `requests` is spread last, so a test replaces just the agent calls that it is about. The
 * defaults give one installed, signed-in agent and no sessions.
 */
function openPanel(requests: object) {
  return openTestWindow({
    pages: { dashboard: AssistantPanel },
    client: {
      app: { listTasks: async () => [] },
      agent: {
        listAdapters: async () => [agent],
        listClaudeAccounts: async () => [],
        listSessions: async () => [],
        listArchivedPanelSessions: async () => [],
        getAdapterAuthStatus: async () => ({ authenticated: true }),
        getAdapterCapabilities: async () => null,
        refreshAdapterCapabilities: async () => null,
        getAgentDefaults: async () => null,
        refreshDefaultEffort: async () => {},
        ...requests,
      } as never,
    },
  })
}

test('a chat that is starting asks once, and disturbs nobody who has gone on elsewhere', async () => {
  // Stays pending until the test resolves it, so the panel is still starting during the switch
  // away and back.
  const started = Promise.withResolvers<StartSessionResult>()
  const startPanelSession = vi.fn<(request: { sessionId: string }) => Promise<StartSessionResult>>()
  startPanelSession.mockReturnValue(started.promise)
  await openPanel({ startPanelSession })
  openAskOrvane({ sessionId: null })
  await expect.element(panel.getByRole('button', { name: /Ada/ })).toBeVisible()
  await question.fill('Where am I?')
  await panel.getByRole('button', { name: 'Ask', exact: true }).click()
  await expect.poll(() => startPanelSession.mock.calls.length).toBe(1)

  // The question leaves the document here, so the state of the start has to outlive the component
  // that began it.
  openAskOrvane({ sessionId: 'another' })
  await expect.element(question).not.toBeInTheDocument()
  openAskOrvane({ sessionId: null })
  await expect.element(panel.getByText('Starting Ada…')).toBeVisible()
  await panel.getByRole('button', { name: 'Close Ask Orvane' }).click()

  started.resolve({ sessionId: 'new' } as StartSessionResult)
  // The page makes the id itself and sends it along. The panel has to store that one, not the
  // 'new' of the answer.
  const { sessionId } = startPanelSession.mock.calls[0]![0]
  const storedPanel = () => JSON.parse(localStorage.getItem('orvane.askOrvane')!) as unknown
  // The finished start records its chat but leaves the closed panel closed.
  await expect.poll(storedPanel).toMatchObject({ open: false, chatId: sessionId })
  openAskOrvane({ sessionId: null })
  await expect.element(question).not.toHaveTextContent('Where am I?')
})

test('words that are dictated while the files of a question are uploaded stay for the next one', async () => {
  const uploaded = Promise.withResolvers<void>()
  const uploadAttachment = vi.fn<(file: { name: string; mimeType: string }) => Promise<object>>(async (file) => {
    await uploaded.promise
    return { ...file, path: '/uploads/log' }
  })
  const startPanelSession = vi.fn<(request: { sessionId: string }) => Promise<StartSessionResult>>()
  startPanelSession.mockImplementation(async ({ sessionId }) => ({ sessionId }) as StartSessionResult)
  await openPanel({ startPanelSession, uploadAttachment })
  const prompt = sessionDrafts.draftOf(askOrvaneDraft)
  const log = { id: 'log', name: 'log', mimeType: 'text/plain', blob: new Blob(['…']) }
  prompt.write({ text: 'What is this?', attachments: [log] })
  openAskOrvane({ sessionId: null })
  await expect.element(panel.getByRole('button', { name: /Ada/ })).toBeVisible()
  await panel.getByRole('button', { name: 'Ask', exact: true }).click()
  await expect.poll(() => uploadAttachment.mock.calls.length).toBe(1)
  // Text and files both grow after the click. The request still carries 'What is this?', and only
  // those words and the file 'log' are taken out afterwards, which leaves 'And why?' and the file
  // 'next'.
  prompt.setText('What is this? And why?')
  prompt.setAttachments([...prompt.read().attachments, { ...log, id: 'next' }])
  uploaded.resolve()
  await expect.poll(() => startPanelSession.mock.calls).toMatchObject([[{ initialPrompt: 'What is this?' }]])
  await expect.element(question).not.toBeInTheDocument()
  expect(prompt.read()).toMatchObject({ text: 'And why?', attachments: [{ id: 'next' }] })
})

test('a question that is written on before its agent is known is not sent in half', async () => {
  const agents = Promise.withResolvers<AgentListEntry[]>()
  const startPanelSession = vi.fn<(request: { sessionId: string }) => Promise<StartSessionResult>>()
  startPanelSession.mockImplementation(async ({ sessionId }) => ({ sessionId }) as StartSessionResult)
  await openPanel({ listAdapters: () => agents.promise, startPanelSession })
  sessionDrafts.draftOf(askOrvaneDraft).clear()
  openAskOrvane({ sessionId: null })
  await expect.element(question).toHaveFocus()
  // Enter comes while the agent list is pending, so 'Where' is only remembered. Once the agent is
  // known the draft reads 'Where am', which no longer matches, and nothing goes out until the
  // second Enter.
  await userEvent.keyboard('Where{Enter} am')
  agents.resolve([agent])
  await expect.element(panel.getByRole('button', { name: /Ada/ })).toBeVisible()
  await userEvent.keyboard(' I?{Enter}')
  await expect.poll(() => startPanelSession.mock.calls).toMatchObject([[{ initialPrompt: 'Where am I?' }]])
})

test('nothing can be asked while the agents can’t be read, and the panel says why', async () => {
  await openPanel({ listAdapters: () => Promise.reject(new Error('The disk is full.')) })
  openAskOrvane({ sessionId: null })
  await question.fill('Where am I?')
  await expect.element(panel.getByRole('alert')).toHaveTextContent('The disk is full.')
  // The composer holds a question, so an empty draft can't be what disables the button.
  await expect.element(panel.getByRole('button', { name: 'Ask', exact: true })).toHaveAttribute('aria-disabled', 'true')
})

test('what is written on while a chat starts reaches that chat, also when its start is tried again', async () => {
  const refusal = Promise.withResolvers<StartSessionResult>()
  const startPanelSession = vi.fn<(request: { sessionId: string }) => Promise<StartSessionResult>>()
  // The first start is refused later on. The next one succeeds but reports its prompt as
  // undelivered, which puts the sent words into the new chat's own draft.
  startPanelSession
    .mockReturnValueOnce(refusal.promise)
    .mockImplementation(async ({ sessionId }) => ({ sessionId, promptDelivered: false }) as StartSessionResult)
  await openPanel({ startPanelSession })
  sessionDrafts.draftOf(askOrvaneDraft).clear()
  openAskOrvane({ sessionId: null })
  await expect.element(panel.getByRole('button', { name: /Ada/ })).toBeVisible()
  await question.fill('Where am I?')
  await panel.getByRole('button', { name: 'Ask', exact: true }).click()
  await expect.element(panel.getByRole('textbox', { name: 'Prompt' })).toHaveFocus()
  await userEvent.keyboard('And wh')
  refusal.reject(new Error('The disk is full.'))

  // Whoever is writing has not heard of it yet.
  await expect.element(panel.getByRole('listitem')).toHaveTextContent(/Not sent.*Where am I/)
  // Keys go to whatever has the focus, so these two arrive only if the refusal has not moved it.
  await userEvent.keyboard('y?')
  await panel.getByRole('button', { name: 'Edit' }).click()
  await expect.element(panel.getByRole('listitem')).toHaveTextContent('And why?')
  await question.fill('Where is this?')
  // The changed question makes a new key and with it a new session id. 'And why?' therefore has to
  // move from the draft of the refused chat to the new one, where the undelivered question is put
  // before it.
  await panel.getByRole('button', { name: 'Ask', exact: true }).click()
  await expect.element(question).not.toBeInTheDocument()
  const { sessionId } = startPanelSession.mock.lastCall![0]
  await expect.poll(() => sessionDrafts.draftOf(sessionId).read().text).toBe('Where is this?\n\nAnd why?')
  expect(sessionDrafts.draftOf(askOrvaneDraft).read().text).toBe('')
})

test.each([
  { name: 'that could not start has what was written on beside the question', state: undefined },
  { name: 'that has started takes the place of the question', state: 'idle' },
] as const)('after a reload, a chat $name', async ({ state }) => {
  // A fresh id for each row keeps one row's draft out of the other.
  const sessionId = crypto.randomUUID()
  const start = { key: 'key', sessionId, initialPromptId: 'first', written: 'Where am I?' }
  localStorage.setItem('orvane.askOrvaneStart', JSON.stringify(start))
  // Browsers fire this event only in other windows than the one that wrote, so the test raises it
  // itself.
  window.dispatchEvent(new StorageEvent('storage', { key: 'orvane.askOrvaneStart' }))
  const prompt = sessionDrafts.draftOf(askOrvaneDraft)
  prompt.write({ text: 'Where am I?', attachments: [] })
  sessionDrafts.draftOf(sessionId).setText('And why?')
  // An empty roster means that the start never came through, so the question stays. A listed
  // session lets the panel take it over and empty the question.
  await openPanel({ listSessions: async () => (state ? [{ id: sessionId, state }] : []) })
  openAskOrvane({ sessionId: null })
  await expect
    .poll(() => [prompt.read().text, panel.getByText('And why?').query() !== null])
    .toEqual(state ? ['', false] : ['Where am I?', true])
  expect(sessionDrafts.draftOf(sessionId).read().text).toBe('And why?')
})
