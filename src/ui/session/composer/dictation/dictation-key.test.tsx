/*
 * Opens a chat composer in a test window with a stubbed client and checks how the dictation key
 * and the microphone button respond. `openChat` mounts the page and hands out the sending state of
 * its component, so that a test can begin an edit without clicking through a history. With no
 * speech model on the device, the sign that the key worked is the setup panel, not recorded words.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { SessionRecord } from '#common/session/record.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { ChatComposer } from '../chat-composer.tsx'
import { ComposerArea } from '../composer-area.tsx'
import { useChatSending, type ChatSending } from '../sending/use-chat-sending.ts'
import { VoiceLearningContext } from './use-dictation-ledger.ts'

async function openChat(): Promise<ChatSending> {
  const session = {
    id: 's',
    adapterName: 'Agent',
    state: 'idle',
    strategy: 'acp',
    worktreePath: '/work',
  } as SessionRecord
  // Set while `Chat` is drawn, so it has a value only once the window is open. The wait for the
  // text box comes before the return for that reason.
  let sending: ChatSending | undefined
  function Chat() {
    sending = useChatSending({
      session,
      accepting: true,
      toastContext: undefined,
      onInterrupt() {},
      canInterrupt: false,
      sendPrompt: async () => {},
      interruptAndSend: async () => {},
      describeFailure: () => '',
    })
    return (
      <VoiceLearningContext value={{ analyze: () => [], learn() {} }}>
        <ComposerArea>
          <ChatComposer active session={session} sending={sending} />
        </ComposerArea>
      </VoiceLearningContext>
    )
  }
  await openTestWindow({
    pages: { dashboard: Chat },
    client: {
      agent: {
        getSessionHistory: async () => ({ epoch: 'log', lastSeq: 0, updates: [] }),
        getSessionCommands: async () => ({ commands: [] }),
      },
      app: {
        getEditorDraft: async () => null,
        setEditorDraft: async () => null,
        // Another device has installed it, and this one has no model.
        getSettings: async () => [{ key: 'voice.engine', value: '"whisper"' }],
      },
    },
  })
  await expect.element(page.getByRole('textbox', { name: 'Prompt' })).toBeVisible()
  return sending!
}

test('the key for dictation writes nothing into the composer behind an earlier prompt', async () => {
  const sending = await openChat()
  await expect.element(page.getByRole('button', { name: 'Set up dictation' })).toBeVisible()
  const pressKey = () => userEvent.keyboard('{Control>}{Shift>} {/Shift}{/Control}')
  const setup = page.getByText('A speech model turns what you say into text')
  sending.beginEdit({ type: 'user', id: 'row', sessionId: 's', sourceSeq: 7, content: 'Old' })
  await expect.element(page.getByRole('textbox', { name: 'Editing' })).toHaveFocus()
  await pressKey()
  // Typed straight after the shortcut: if the key had moved the focus away, these words would be
  // missing from the edit field.
  await userEvent.keyboard(' and new')
  await expect.element(page.getByRole('textbox', { name: 'Editing' })).toHaveTextContent('and new')
  // `query` looks just once, so it comes after the awaited text, when the page has had time to
  // react to the key.
  expect(setup.query()).toBeNull()
  // Back in the prompt, the same key does open the setup. That shows that the edit held it back,
  // not a shortcut that doesn't work at all.
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('textbox', { name: 'Prompt' })).toHaveFocus()
  await pressKey()
  await expect.element(setup).toBeVisible()
})

test('a tap on the microphone says why a page without a secure connection has none', async () => {
  vi.stubGlobal('isSecureContext', false)
  await openChat()
  const reason = 'Dictation needs a secure connection (HTTPS)'
  const microphone = page.getByRole('button', { name: reason })
  await expect.element(microphone).toBeVisible()
  // Dispatched on the element itself, which skips what the test driver waits for before a click,
  // such as an enabled button.
  microphone.element().dispatchEvent(new MouseEvent('click', { bubbles: true }))
  await expect.element(page.getByRole('listitem').getByText(reason)).toBeVisible()
})
