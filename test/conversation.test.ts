/*
 * Follows conversations with a scripted agent through events that could lose or double what was
 * said: a reload, a second window, a restart and a killed back end. The first test takes the
 * visible rows as its reference and compares them again after each disturbance. Files that the
 * agent waits for decide when it goes on, so the test can act in the middle of an answer. The
 * second test scrolls away from an agent's question and returns to it through the address.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { pagePatienceMs, startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent, startTask } from './kit/start-screen.ts'

/** What the rows of the conversation say, apart from times and buttons. */
const readTranscript = (page: Page): Promise<string[]> =>
  page.locator('[data-conversation-row]').evaluateAll((rows) =>
    rows.map((row) => {
      // The copy is what gets trimmed, so the page itself keeps its times and buttons.
      const copy = row.cloneNode(true) as Element
      for (const extra of copy.querySelectorAll('[data-chat-search-skip]')) extra.remove()
      return copy.textContent
    }),
  )

/**
 * A window that has just loaded or reconnected needs time to catch up, so the rows are read
 * repeatedly until they match.
 */
const expectSame = (page: Page, transcript: string[]) =>
  expect.poll(() => readTranscript(page), { timeout: pagePatienceMs }).toEqual(transcript)

/**
 * fill replaces whatever the field holds, including a prompt that was taken back for editing.
 */
async function write(page: Page, text: string): Promise<void> {
  await page.getByRole('textbox', { name: 'Prompt' }).fill(text)
  await page.keyboard.press('Enter')
}

test('a person and an agent go on after a reload and a killed back end, in two windows that show the same', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  using signals = temporaryFolder()
  const [wordsAreSeen, backEndIsGone] = [join(signals.path, 'seen'), join(signals.path, 'gone')] as const
  // The keys are parts of the prompts that the test sends: 'opening hours' answers 'Add our
  // opening hours', and 'what else' answers 'And what else?'.
  using agent = scriptedAgent({
    prompts: {
      'opening hours': [
        { do: 'say', text: 'First I read the file.' },
        { do: 'wait-for-file', path: wordsAreSeen },
        { do: 'say', text: ' Then I change it.' },
        { do: 'edit', path: 'README.md', text: '# Shop\n\nOpen on Sundays.\n', permission: {} },
        { do: 'say', text: 'It is **done**.' },
      ],
      'what else': [{ do: 'say', text: 'Nothing else.' }],
      'take your time': [
        { do: 'say', text: 'Before,' },
        { do: 'wait-for-file', path: backEndIsGone },
        { do: 'say', text: ' and after.' },
      ],
    },
  })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)

  await addAgent(page, { name: 'Scripted', ...agent })
  await startTask(page, { folder: repository.path, prompt: 'Add our opening hours', inPlace: true })

  const conversation = page.getByRole('region', { name: 'Conversation' })
  await conversation.getByText('First I read the file.', { exact: true }).waitFor()
  // The agent is still waiting for its first file, so this prompt has to queue.
  await write(page, 'And our phone')
  // Editing takes the prompt out of the queue and back into the field. It is never sent, which is
  // why 'phone' must be missing from the transcript later.
  await page.getByRole('list', { name: 'Waiting prompts' }).getByRole('button', { name: 'Edit' }).click()
  await page.getByRole('textbox', { name: 'Prompt' }).getByText('And our phone').waitFor()
  writeFileSync(wordsAreSeen, '')
  const change = conversation.getByText('Open on Sundays.')
  await change.last().waitFor()
  // The change is already on show, but the file must stay as it was until someone allows the edit.
  expect(readFileSync(join(repository.path, 'README.md'), 'utf8')).toBe('# Shop\n')

  const other = await page.context().newPage()
  await other.goto(page.url())
  // The open question has to reach a window that was opened after it was asked.
  await other.getByRole('button', { name: 'Allow', exact: true }).waitFor()
  await page.getByRole('button', { name: 'Allow', exact: true }).click()
  await conversation.getByText('It is done.').waitFor()
  expect(readFileSync(join(repository.path, 'README.md'), 'utf8')).toContain('Open on Sundays.')

  await write(page, 'And what else?')
  await conversation.getByText('Nothing else.').waitFor()
  const said = await readTranscript(page)
  expect(said.join('\n')).toContain('Edit README.md')
  expect(said.join('\n')).not.toContain('phone')
  await expectSame(other, said)
  await page.reload()
  await expectSame(page, said)

  // Nothing is running at this restart. The harder case follows, with an answer half said.
  await server.restart()
  await expectSame(page, said)
  await write(other, 'Now take your time')
  await conversation.getByText('Before,', { exact: true }).waitFor()
  await server.kill()
  // The file appears while no back end is running, so the agent may end its sentence with nobody
  // listening. The rest must still show after the restart, joined to 'Before,' in one message.
  writeFileSync(backEndIsGone, '')
  await server.restart()
  await conversation.getByText('Before, and after.').waitFor()
  const all = await readTranscript(page)
  // The earlier rows have to be unchanged, with nothing repeated or moved in front of them.
  expect(all.slice(0, said.length)).toEqual(said)
  await expectSame(other, all)
  await page.reload()
  await expectSame(page, all)

  await page.getByRole('button', { name: 'Actions of this tab' }).first().click()
  await page.getByRole('menuitem', { name: 'Archive session' }).click()
  // Undoing the archive has to bring back the whole conversation, which is then opened from the
  // navigation.
  await page.getByRole('button', { name: 'Undo' }).click()
  await page.getByRole('navigation').getByRole('button', { name: 'Add our opening hours' }).first().click()
  await expectSame(page, all)
}, 600_000)

test('a notification leads to the question of an agent, wherever the person has read to', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  // Eighty paragraphs push the question far below the first one.
  const paragraphs = Array.from({ length: 80 }, (_, at) => `Paragraph ${at + 1}.`)
  using agent = scriptedAgent({
    prompts: {
      colour: [
        { do: 'say', text: paragraphs.join('\n\n') },
        {
          do: 'question',
          message: 'Which colour has the door?',
          schema: { type: 'object', properties: { answer: { type: 'string', title: 'Colour' } } },
        },
      ],
    },
  })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await addAgent(page, { name: 'Scripted', ...agent })
  await startTask(page, { folder: repository.path, prompt: 'Choose a colour', inPlace: true })

  const question = page.getByRole('textbox', { name: 'Colour' })
  await question.waitFor()
  // A field counts as seen if it is the topmost element at a point 9 pixels from its left edge and
  // halfway down. Being in the document isn't enough.
  const isInSight = () =>
    question.evaluateAll((fields) =>
      fields.some((field) => {
        const { left, top, height } = field.getBoundingClientRect()
        return field === document.elementFromPoint(left + 9, top + height / 2)
      }),
    )
  await expect.poll(isInSight).toBe(true)
  const first = page.getByText('Paragraph 1.', { exact: true })
  // The wheel acts on what is under the mouse, so the mouse has to be over the conversation first.
  await page.getByText('Paragraph 80.').hover()
  await expect
    .poll(async () => {
      // It scrolls again on each try, as one turn may not reach the top. While the paragraph has
      // no box the value is undefined, which fails the comparison and leads to another try.
      await page.mouse.wheel(0, -5000)
      return (await first.boundingBox())?.y
    })
    .toBeGreaterThan(0)
  // Unless the question is out of sight now, the last check would prove nothing.
  expect(await isInSight()).toBe(false)

  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const [session] = await pageClient(server.origin, token!).agent.listSessions()
  // Changing only the hash keeps the page loaded, so the open conversation itself has to react to
  // the request in its address.
  await page.evaluate(
    ([id, request]) => (location.hash += `?session=${id}&request=${request}`),
    [session!.id, session!.pendingRequests![0]!.requestId],
  )
  await expect.poll(isInSight).toBe(true)
})
