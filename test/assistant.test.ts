/*
 * Takes the panel of the assistant through its whole life in one browser page: it opens by key,
 * keeps a draft, asks, goes on with another agent, survives a reload, and is archived and
 * restored. Two agents share one script, so the answers depend on the prompt and not on who is
 * asked. What the page shows is compared with the sessions that the server lists and with the
 * prompts that the agent received. Each step builds on the chats left by the steps before it.
 */
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { loadAnew, startBrowser } from './kit/browser.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('the assistant is asked beside any page, and its chats outlive the window', async () => {
  using scripted = scriptedAgent({
    prompts: {
      'Where am I?': [{ do: 'say', text: 'On the dashboard.' }],
      'And now?': [{ do: 'say', text: 'Still there.' }],
    },
  })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app, agent } = pageClient(server.origin, token!)
  // The first letter in lower case becomes the id: Ada is `a` and Bea is `b`, which is why the
  // continued chat is expected under `custom:b`.
  const agents = ['Ada', 'Bea'].map((name) => ({ id: name[0]!.toLowerCase(), name, ...scripted, env: {}, kind: 'acp' }))
  await app.setSetting(customAgentsKey, JSON.stringify(agents))
  await loadAnew(page, `${server.origin}/#/dashboard`)

  await page.getByRole('button', { name: 'Start task' }).waitFor()
  await page.keyboard.press('Control+k')
  const panel = page.getByRole('complementary', { name: 'Ask Orvane' })
  const question = panel.getByRole('textbox', { name: 'Question for Orvane' })
  await question.waitFor()
  // It stands beside the page, and covers nothing of it.
  expect(await panel.getAttribute('data-docked')).not.toBeNull()
  // The one key leads there and back again.
  const hasFocus = (field: Locator) => field.evaluate((element) => element === document.activeElement)
  // Polled, because the focus may move only some time after the key press.
  await expect.poll(() => hasFocus(question)).toBe(true)
  await page.keyboard.press('Control+k')
  await expect.poll(() => hasFocus(page.getByRole('textbox', { name: 'What is to be done' }))).toBe(true)
  await page.keyboard.press('Control+k')
  await panel.getByRole('button', { name: /Ada/ }).waitFor()
  await question.fill('Where am I?')
  // The question is written but not sent. After Escape and Control+K, Ask is clicked without
  // filling it in again, so the draft has to survive the hidden panel.
  await page.keyboard.press('Escape')
  await panel.waitFor({ state: 'hidden' })
  await page.keyboard.press('Control+k')
  await page.screenshot({ path: '.cache/screenshots/assistant-new.png' })
  await panel.getByRole('button', { name: 'Ask', exact: true }).click()
  await panel.getByText('On the dashboard.').waitFor()
  // Only one session exists so far, so the first of the list is this chat. Its label is made of
  // the question, without the question mark.
  const [chat] = await agent.listSessions()
  expect(chat).toMatchObject({ scope: 'panel', label: 'Where am I' })
  // The user never typed this sentence. It has to come along with the prompt, and so the agent's
  // side is read instead of the page.
  const told = JSON.stringify(scripted.received('session/prompt'))
  expect(told).toContain('The user is on the dashboard.')

  // Another agent goes on in another chat.
  await panel.getByRole('button', { name: 'Agent settings' }).click()
  await page
    .getByRole('dialog', { name: 'Agent settings' })
    .getByRole('button', { name: /^Agent: / })
    .click()
  await page.getByRole('option', { name: 'Bea' }).click()
  await page.getByRole('button', { name: 'Continue in a new session' }).click()
  await panel.getByText('Continues Where am I').waitFor()
  await panel.getByRole('button', { name: /Bea/ }).waitFor()
  await question.fill('And now?')
  await page.screenshot({ path: '.cache/screenshots/assistant-continued.png' })
  await panel.getByRole('button', { name: 'Ask', exact: true }).click()
  await panel.getByText('Still there.').waitFor()
  // The list holds both chats now, so the new one is found by not being the first.
  // `sourceSessionId` ties it to the chat that it continues.
  const next = (await agent.listSessions()).find(({ id }) => id !== chat!.id)
  expect(next).toMatchObject({ scope: 'panel', adapterId: 'custom:b', sourceSessionId: chat!.id })
  await panel.getByRole('button', { name: /^Chats/ }).click()
  await page.getByRole('menuitemradio', { name: 'Where am I' }).click()
  await panel.getByText('On the dashboard.').waitFor()

  await page.screenshot({ path: '.cache/screenshots/assistant-docked.png' })
  // The older chat was chosen last, so after the reload the panel has to come back with that one
  // and not with the newest.
  await page.reload()
  await panel.getByText('On the dashboard.').waitFor()

  await panel.getByRole('button', { name: 'Terminal' }).click()
  await panel.getByRole('textbox', { name: 'Terminal' }).waitFor()
  await page.screenshot({ path: '.cache/screenshots/assistant-terminal.png' })
  await panel.getByRole('button', { name: 'Chat', exact: true }).click()
  await panel.getByRole('button', { name: 'Archive chat' }).click()
  await question.waitFor()
  // An archived chat leaves the list of sessions but stays in the menu of chats, from where it is
  // opened and restored next.
  await expect.poll(async () => (await agent.listSessions()).map(({ id }) => id)).not.toContain(chat!.id)
  await panel.getByRole('button', { name: /^Chats/ }).click()
  await page.getByRole('menuitemradio', { name: 'Where am I' }).click()
  await panel.getByRole('button', { name: 'Restore chat' }).click()
  await panel.getByText('On the dashboard.').waitFor()
  await panel.getByRole('button', { name: 'Close Ask Orvane' }).click()
  await panel.waitFor({ state: 'hidden' })

  // At 200 % and on phones it covers the page, but not the one that somebody goes to.
  await page.setViewportSize({ width: 640, height: 360 })
  // 640 × 360 is what a window of 1280 × 720 has left at 200 %.
  await page.keyboard.press('Control+k')
  await panel.waitFor()
  // Nobody closes the panel here. It has to give way by itself once the settings open, or it would
  // cover them.
  await page.keyboard.press('Control+,')
  await page.waitForURL(/settings/)
  await panel.waitFor({ state: 'hidden' })
}, 300_000)
