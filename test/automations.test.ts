/*
 * Follows an automation from the empty list to its deletion: written in the dialog, run by hand,
 * looked at in the list and the figures, pinned, opened as a task, edited and deleted. The page
 * does the work, while requests to the server confirm what was really stored. Beside that, pins
 * from the browser's own storage have to move into the shared setting. At the end, a GitHub
 * automation made by request shows how a failed check is told.
 */
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('a schedule is saved, run at once, and shows what its agent did', async () => {
  using repository = await createRepository()
  using scripted = scriptedAgent({ prompts: { 'Tidy the cart': [{ do: 'say', text: 'It is tidy.' }] } })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app, aiTriggers } = pageClient(server.origin, token!)
  const { id: repoId } = await app.addRepo({ path: repository.path, name: 'shop' })
  await app.updateRepo(repoId, { trusted: true })
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'Ada', ...scripted, env: {}, kind: 'acp' }]))

  // Each browser kept its own pins once.
  await page.evaluate(() => localStorage.setItem('orvane.pinnedAutomationRuns', '["run:earlier"]'))
  // The old pins are in the storage before this load, so the page finds them as it starts.
  // `run:earlier` turns up again further down, in the setting of the server.
  await page.reload()
  await page.goto(`${server.origin}/#/dashboard?seg=automations`)
  await page.getByText('No automations yet').waitFor()
  await page.getByRole('button', { name: 'New automation' }).click()
  const dialog = page.getByRole('dialog', { name: 'New automation' })
  // Saved with nothing filled in: the dialog has to stay open and put the focus on the name, the
  // first thing it lacks.
  await dialog.getByRole('button', { name: 'Save' }).click()
  expect(
    await dialog.getByRole('textbox', { name: 'Name', exact: true }).evaluate((field) => field.matches(':focus')),
  ).toBe(true)
  await page.screenshot({ path: '.cache/screenshots/automations-editor.png' })
  await dialog.getByRole('textbox', { name: 'Name', exact: true }).fill('Nightly')
  // The test never sets a time, so a next run can only come from the schedule that the dialog
  // starts with.
  await dialog.getByText(/^Next: /).waitFor()
  await dialog.getByRole('textbox', { name: 'Prompt' }).fill('Tidy the cart')
  // Without a choice, it runs with whatever new tasks have, and a choice can be taken back.
  const inherited = dialog.getByRole('button', { name: /Agent of new tasks/ })
  const chosen = dialog.getByRole('button', { name: 'Agent: Ada' })
  // Goes from the inherited agent to Ada, back, and to Ada again. It has to end with Ada, since
  // hers is the scripted agent that knows the prompt.
  await inherited.click()
  await page.getByRole('option', { name: /Ada/ }).click()
  await chosen.click()
  await page.screenshot({ path: '.cache/screenshots/automations-agent.png' })
  await page.getByRole('option', { name: /Agent of new tasks/ }).click()
  await inherited.click()
  await page.getByRole('option', { name: /Ada/ }).click()
  await dialog.getByRole('button', { name: /^Repository or folder: / }).click()
  // Part of the name is enough to find the repository, which was added as `shop`.
  await page.getByRole('combobox', { name: 'Name or path' }).fill('sho')
  await page.screenshot({ path: '.cache/screenshots/automations-folder.png' })
  await page.getByRole('option', { name: /^shop/ }).click()
  await dialog.getByRole('button', { name: 'Save' }).click()
  await dialog.waitFor({ state: 'detached' })

  const [saved] = await aiTriggers.listTriggers()
  // The repository was picked by its name, but what is stored is the path of its folder.
  expect(saved).toMatchObject({ name: 'Nightly', enabled: true, prompt: 'Tidy the cart', rootFolder: repository.path })
  const menu = page.getByRole('button', { name: 'Actions for Nightly' })
  await menu.click()
  await page.getByRole('menuitem', { name: 'Run now' }).click()
  const run = page.getByRole('button', { name: /^Manual run/ }).first()
  // Waits for the end of the run before opening it, because the figures below count it as
  // finished.
  await run.getByText(/Done/).waitFor()
  await run.click()
  await page.screenshot({ path: '.cache/screenshots/automations.png' })
  await page.getByRole('radio', { name: 'Figures' }).click()
  // One run that went well gives a count of 1 and a rate of 100 %.
  await page.getByRole('row', { name: /Nightly.*1.*100%/ }).waitFor()
  await page.emulateMedia({ colorScheme: 'dark' })
  await page.setViewportSize({ width: 420, height: 900 })
  await page.screenshot({ path: '.cache/screenshots/automations-phone.png' })
  await page.setViewportSize({ width: 1280, height: 900 })

  await page.getByRole('radio', { name: 'By automation' }).click()
  const details = page.getByRole('region', { name: 'The run' })
  await details.getByRole('button', { name: 'Pin', exact: true }).click()
  await run.getByRole('img', { name: 'Pinned' }).waitFor()
  const pins = async () => (await app.getSettings()).find(({ key }) => key === 'automations.pinnedRuns')?.value
  // The new pin stands first and the one from the browser follows, as in
  // `["task:x","run:earlier"]`. Polled, since the click doesn't wait for the setting to be stored.
  await expect.poll(pins).toMatch(/^\["task:[^"]+","run:earlier"\]$/)
  await page.screenshot({ path: '.cache/screenshots/automations-pinned.png' })
  // The browser's list is empty once its pins have moved, so the setting is now the one place that
  // holds them.
  expect(await page.evaluate(() => localStorage.getItem('orvane.pinnedAutomationRuns'))).toBe('[]')
  await details.getByRole('button', { name: 'Open task' }).click()
  await page.getByText('It is tidy.').waitFor()

  // Opening the task led away from the automations, so the way back comes first.
  await page.goto(`${server.origin}/#/dashboard?seg=automations`)
  await menu.click()
  await page.getByRole('menuitem', { name: 'Edit…' }).click()
  const editor = page.getByRole('dialog', { name: 'Edit automation' })
  expect(await editor.getByRole('textbox', { name: 'Prompt' }).inputValue()).toBe('Tidy the cart')
  await editor.getByRole('button', { name: 'Cancel' }).click()
  await menu.click()
  await page.getByRole('menuitem', { name: 'Delete…' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  // The menu belongs to the entry of the automation, so its going shows that the entry is gone
  // too.
  await menu.waitFor({ state: 'detached' })

  // Nobody is connected to GitHub here, so there is nothing that it could look through.
  const onGitHub = { name: 'Triage', provider: 'github', query: 'repo:acme/app', prompt: 'Sort them' } as const
  const { id } = await aiTriggers.createTrigger({ ...onGitHub, enabled: true })
  await aiTriggers.runTriggerNow(id)
  await page.getByText(/^It could not look for work .*: GitHub is not connected\./).waitFor()
  await page.screenshot({ path: '.cache/screenshots/automations-failed-check.png' })
  await aiTriggers.deleteTrigger(id)
  // An empty list covers both: Triage, deleted by request just now, and Nightly, deleted in the
  // page before.
  expect(await aiTriggers.listTriggers()).toEqual([])
}, 300_000)
