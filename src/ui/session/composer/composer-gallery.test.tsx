/*
 * Leads a rendered chat from state to state and takes a picture of each, once with the class
 * `light` on the root element and once with `dark`. Before each picture the test waits for an
 * element of that state, or the picture could still show the one before. Nothing compares the
 * pictures, so a test fails only when a step throws or an awaited element doesn't appear.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { pageAtRest } from '#ui/components/testing/page-at-rest.ts'
import '#ui/shell/theme/base.css'
import { ContinueAsAccountControl } from './agent/continue-as.tsx'
import { createId } from './attachments/composer-attachment.ts'
import { rememberToken } from './suggestions/known-tokens.ts'
import { renderChat } from './testing/test-chat.tsx'

// The composer's states in both modes, to look at: .cache/screenshots/composer-….png

const screenshot = (name: string) => page.screenshot({ path: `../../../../.cache/screenshots/composer-${name}.png` })

/**
 * Without options `convertToBlob` encodes a PNG, which fits the type `image/png` of the attachment
 * below.
 */
async function drawPicture(): Promise<Blob> {
  const canvas = new OffscreenCanvas(160, 120)
  const context = canvas.getContext('2d')!
  const colours = context.createLinearGradient(0, 0, 160, 120)
  colours.addColorStop(0, 'teal')
  colours.addColorStop(1, 'gold')
  context.fillStyle = colours
  context.fillRect(0, 0, 160, 120)
  return canvas.convertToBlob()
}

/**
 * Has a quote, a path, inline code, a command, a link and a code block in one text. The id in the
 * link is that of the task that `listTasks` answers below, which gives the link its name.
 */
const written = `> The composer flickers when I type fast,
> and now and then a letter is missing.
> It began with the last version.

Look at @src/ui/session/composer/drafts/session-drafts.ts and \`useDraft\`, then /plan the change for orvane://task/ab12cd34ef.

\`\`\`
npm test -- composer
\`\`\`
Thanks!`

beforeEach(() => page.viewport(820, 600))

test.each(['light', 'dark'])('a composer in all its states, in %s', async (mode) => {
  document.documentElement.className = mode
  // Both tokens stand in `written`, which goes into the draft as a whole, without being picked
  // from a list.
  rememberToken('@src/ui/session/composer/drafts/session-drafts.ts')
  rememberToken('/plan')
  const blob = await drawPicture()

  // Of the two queued prompts only `q2` waits for the end of the turn, so the pictures show both
  // kinds.
  const chat = await renderChat({
    turnActive: true,
    steering: true,
    log: [
      { type: 'prompt_queued', promptId: 'q1', text: 'Then run the tests again' },
      { type: 'prompt_queued', promptId: 'q2', text: 'And write it down', waitsForTurnEnd: true },
    ],
    agent: {
      getSessionCommands: async () => ({
        commands: [
          { name: 'plan', description: 'Work out a plan first' },
          { name: 'review', description: 'Look at the changes of this branch' },
        ],
      }),
    },
    app: { listTasks: async () => [{ id: 'ab12cd34ef', name: 'Stop the flicker in the composer' }] },
  })
  await expect.element(page.getByText('Then run')).toBeVisible()
  await screenshot(`empty-${mode}`)

  await userEvent.keyboard('/')
  await expect.element(page.getByRole('option', { name: '/plan' })).toBeVisible()
  await screenshot(`commands-${mode}`)
  await userEvent.keyboard('{Escape}')

  // Goes straight into the draft, past the editor: a picture with its bytes, a file known by its
  // path, and an upload that stands at 60 percent.
  chat.sending!.draft.write({
    text: written,
    attachments: [
      { id: createId(), name: 'flicker.png', mimeType: 'image/png', blob },
      { id: createId(), name: 'a-recording-with-a-long-name.json', mimeType: 'application/json', path: '/a' },
      { id: createId(), name: 'trace.txt', mimeType: 'text/plain', blob, status: 'uploading', progress: 0.6 },
    ],
  })
  // The signs of quotes and code show where the caret is, so it moves to the plain last line.
  await userEvent.keyboard('{Control>}{End}{/Control}')
  await expect.element(page.getByRole('img', { name: 'Task: Stop the flicker' })).toBeVisible()
  await screenshot(`written-${mode}`)

  await userEvent.click(page.getByRole('button', { name: 'More ways' }))
  await expect.element(page.getByRole('menu')).toBeVisible()
  await screenshot(`menu-${mode}`)
})

test.each(['light', 'dark'])('what was not sent, in %s', async (mode) => {
  document.documentElement.className = mode
  const account = { label: 'Agent · work@example.com', limited: true, spokenLabel: 'Agent, work@example.com' }
  const chat = await renderChat({
    options: <ContinueAsAccountControl account={account} switcher={{ optionGroup: <p>Accounts</p> }} />,
    log: [
      { type: 'prompt_queued', promptId: 'h', text: 'Then write the release notes' },
      { type: 'prompts_held', promptIds: ['h'], detail: { message: 'No connection' } },
    ],
  })
  // The refusal comes only after `And` has been typed, so it meets a draft that is in use again.
  const answer = Promise.withResolvers<unknown>()
  chat.sendPrompt.mockReturnValue(answer.promise)
  await userEvent.keyboard('Move the login to the new service and tell me what else depends on the old one{Enter}And')
  answer.reject(new Error('Orvane did not answer.'))
  await expect.element(page.getByText('(kept)')).toBeVisible()
  await pageAtRest()
  await screenshot(`failed-${mode}`)

  const attachments = [{ name: 'flicker.png', mimeType: 'image/png' }]
  // An edit hides the composer and takes its place, so this state comes last.
  chat.sending!.beginEdit({
    type: 'user',
    id: 'row',
    sessionId: 's',
    sourceSeq: 7,
    content: 'Find the flicker',
    attachments,
  })
  await expect.element(page.getByRole('textbox', { name: 'Editing' })).toHaveTextContent('Find')
  await screenshot(`edit-${mode}`)
})
