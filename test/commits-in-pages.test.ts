/*
 * Runs a task in a worktree and follows commits into its page from two sides: one made by git
 * directly, and one that the page requests and that needs a passphrase to be signed. The key lives
 * in a temporary GNUPGHOME that the test's own commands and the server share. Signing is turned on
 * only after the first commit. The signed commit is then tried with a dismissed question, a wrong
 * passphrase, and a reload followed by the right one.
 */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { clientIdHeader } from '#common/server/http.ts'
import { startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { skipWithout } from './kit/system-programs.ts'

test('a commit of a terminal shows at once, and a page that signs one asks for the passphrase', async ({ skip }) => {
  skipWithout('gpg', skip)
  using home = temporaryFolder({ 'gpg-agent.conf': 's2k-count 65536\n' })
  const env = { ...process.env, GNUPGHOME: home.path }
  const run = (program: string, ...args: string[]) =>
    execFileSync(program, args, { env, stdio: ['ignore', 'pipe', 'pipe'] }).toString()
  // The agent keeps passphrases in memory, and stopping it forgets them. Without the call after
  // the key is made, a signature could succeed with no question asked.
  const forgetPassphrases = () => run('gpgconf', '--kill', 'gpg-agent')
  onTestFinished(() => void forgetPassphrases())
  const newKey = ['--quick-generate-key', 'Ada <ada@example.com>', 'ed25519', 'sign']
  // Loopback mode takes the passphrase from the command line, so no window of a pinentry program
  // opens.
  run('gpg', '--batch', '--pinentry-mode', 'loopback', '--passphrase', 'open sesame', ...newKey)
  forgetPassphrases()

  using repository = await createRepository({ 'price.txt': '1\n' })
  using scripted = scriptedAgent({})
  await using server = await startServer({ env: { GNUPGHOME: home.path } })
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 800 })
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', ...scripted, env: {}, kind: 'acp' }]))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  const { task, worktrees } = await app.launchTask({
    taskName: 'Prices',
    prompt: 'Mend the prices',
    adapterId: 'custom:a',
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'prices' }],
  })
  const { worktreePath } = worktrees[0]!
  const inWorktree = (...args: string[]) => repository.git('-C', worktreePath, ...args)

  // The wait starts before the page is opened, since a request that has already gone out would be
  // missed. It is awaited further down, where its headers are needed.
  const asked = page.waitForRequest((request) => request.url().includes('/git/') && request.method() === 'POST')
  await page.goto(`${server.origin}/#/task-detail/${task.id}`)
  await page.locator('[data-rail-row]').getByRole('button', { name: 'prices', exact: true }).click()
  await page.getByRole('region', { name: 'Branch status' }).getByText('Nothing to sync').waitFor()
  writeFileSync(join(worktreePath, 'price.txt'), '2\n')
  await page.getByRole('button', { name: '1 changed file' }).hover()
  await page.getByText('1 modified').waitFor()
  await page.screenshot({ path: '.cache/screenshots/commits-changed.png' })
  await inWorktree('commit', '--all', '--message', 'Raise the price')
  await page.getByRole('button', { name: '1 commit', exact: true }).waitFor()
  await page.screenshot({ path: '.cache/screenshots/commits-terminal.png' })

  // This comes after the commit from the terminal, which would otherwise have needed the
  // passphrase too.
  await inWorktree('config', 'commit.gpgsign', 'true')
  await inWorktree('config', 'user.signingkey', 'ada@example.com')
  const other = await page.context().newPage()
  await other.goto(server.origin)
  // As the page's own form does it: the back end knows the page by its headers.
  const headers = await (await asked).allHeaders()
  // Just these two headers are passed on: one authorises the request, the other tells which page
  // sends it.
  const sent = Object.entries(headers).filter(([name]) => name === 'authorization' || name === clientIdHeader)
  // Amending needs no new change in the folder, so the same commit can be tried again and again. A
  // refusal comes back as text instead of an exception, and the test can look for its code.
  const commit = (message: string) =>
    page.evaluate(
      async ({ headers: own, body }) => {
        const response = await fetch('/git/commit', { method: 'POST', headers: own, body })
        return response.ok ? 'committed' : response.text()
      },
      {
        headers: Object.fromEntries(sent),
        body: JSON.stringify({ repoPath: worktreePath, message, options: { amend: true } }),
      },
    )
  const prompt = page.getByRole('dialog', { name: 'Unlock your signing key' })
  const answer = async (passphrase: string) => {
    await prompt.getByLabel('Passphrase').fill(passphrase)
    await page.keyboard.press('Enter')
  }

  // There is no await here: the request ends only after the dialog is answered, so waiting for it
  // now would block the test.
  const declined = commit('Declined')
  await prompt.getByText('Ada <ada@example.com>').waitFor()
  await page.screenshot({ path: '.cache/screenshots/commits-passphrase.png' })
  await page.keyboard.press('Escape')
  expect(await declined).toContain('GPG_CANCELLED')
  // The refused amend has left the earlier commit in place, message included.
  expect(await inWorktree('log', '-1', '--format=%s')).toBe('Raise the price')

  const signed = commit('Signed')
  await answer('wrong')
  await prompt.getByText('not accepted').waitFor()
  await page.emulateMedia({ colorScheme: 'dark' })
  await page.setViewportSize({ width: 420, height: 800 })
  await page.screenshot({ path: '.cache/screenshots/commits-passphrase-rejected.png' })
  // The second page has the same session but another client, and must not be asked.
  expect(await other.getByRole('dialog').count()).toBe(0)
  // Git still waits for the answer.
  await Promise.all([expect(signed).rejects.toThrow('navigation'), page.reload()])
  // The reload has cut off the page's fetch, which is why signed rejects. The question is there
  // again in the new page, and its answer still reaches the waiting git.
  await answer('open sesame')
  // run passes GNUPGHOME along, so git finds the key and can check the signature. %G? prints G for
  // a good one.
  await expect.poll(() => run('git', '-C', worktreePath, 'log', '-1', '--format=%G? %s').trim()).toBe('G Signed')
  await page.getByText('Signed').first().waitFor()
  await prompt.waitFor({ state: 'detached' })
})
