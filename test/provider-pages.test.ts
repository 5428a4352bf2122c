/*
 * Checks in a browser which titles a served page lists while the hosts, the visibility settings
 * and the server change beneath it. Titles are compared as whole ordered lists, so an extra,
 * missing or misplaced row fails. An observer in the page also records what was shown only for a
 * moment, which polling would miss. Each step starts from the rows that the last one left.
 */
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { GitHubStandIn } from './kit/hosts/github/github.ts'
import { GitLabStandIn } from './kit/hosts/gitlab/gitlab.ts'
import { startHosts } from './kit/hosts/hosts.ts'
import { pageClient } from './kit/requests.ts'
import { openServedPage } from './kit/served-page.ts'
import { startServer } from './kit/server.ts'

// The secret repository holds both an issue and a pull request, so hiding it has to work in both
// kinds of list.
test('a page lists what the hosts have: with one of them down, after a restart, and nothing that is hidden or gone', async () => {
  const [github, gitlab] = [new GitHubStandIn(), new GitLabStandIn()]
  const addIssue = (title: string, repo = 'ada/shop') =>
    github.addIssue(repo, { title, author: 'ada', assignees: ['ada'] })
  addIssue('Hub issue')
  addIssue('Secret issue', 'ada/secret')
  github.addPullRequest('ada/secret', { title: 'Secret pull', author: 'ada' })
  gitlab.addMergeRequest('ada/lab', { title: 'Lab pull', author: 'ada' })
  await using hosts = await startHosts([github, gitlab])
  await using server = await startServer({ env: hosts.env })
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  const token = (await page.evaluate(() => localStorage.getItem('orvane.sessionToken')))!
  const { provider } = pageClient(server.origin, token)
  const expectedAccountId = 'local'
  for (const [providerId, pat] of [
    ['github', github.addToken('token-of-ada', 'ada')],
    ['gitlab', gitlab.addToken('glpat-ada', 'ada')],
  ] as const) {
    const domain = providerId === 'github' ? 'github.com' : 'gitlab.com'
    expect(await provider.registerSelfHosted({ providerId, domain, pat, expectedAccountId })).toMatchObject({
      ok: true,
    })
  }
  const titles = () => page.getByRole('listitem').allTextContents()
  const refresh = () => page.getByRole('button', { name: 'Refresh' }).click()
  /** Every title that was on the page for any moment since it was opened. */
  await page.addInitScript(() => {
    // The script runs anew in every document that is opened, before the page's own code. The set
    // therefore starts empty each time and misses no early row.
    const seen = new Set<string>()
    Object.assign(window, { seen })
    new MutationObserver(() => document.querySelectorAll('li').forEach((row) => seen.add(row.textContent))).observe(
      document,
      { childList: true, subtree: true, characterData: true },
    )
  })
  const everShown = () => page.evaluate(() => [...(window as unknown as { seen: Set<string> }).seen].toSorted())
  using lists = await openServedPage(page, server, 'lists-page')
  await lists.open({ token })
  await expect.poll(titles).toEqual(['Hub issue', 'Lab pull', 'Secret issue', 'Secret pull'])

  const mend = hosts.intercept('https://gitlab.com', 'cut')
  addIssue('Newer issue')
  // The new GitHub issue proves that the refresh went through, while the GitLab row has to stay
  // although its host is cut off.
  await refresh()
  await expect.poll(titles).toEqual(['Hub issue', 'Lab pull', 'Newer issue', 'Secret issue', 'Secret pull'])

  const hidden = { orgs: [], repos: ['ada/secret'], projects: [] }
  const shown = await provider.getProviderVisibility()
  // The third argument has nothing hidden, as was the case until now, and the last is the
  // visibility that was just read. No refresh follows: the open page has to drop the rows by
  // itself.
  await provider.setProviderVisibility('github', hidden, { ...hidden, repos: [] }, shown)
  await expect.poll(titles).toEqual(['Hub issue', 'Lab pull', 'Newer issue'])
  await lists.open({ token })
  await expect.poll(titles).toEqual(['Hub issue', 'Lab pull', 'Newer issue'])
  // Opening the page again must not flash the hidden titles, not even from something it had kept.
  expect(await everShown()).toEqual(['Hub issue', 'Lab pull', 'Newer issue'])

  mend()
  await server.restart()
  addIssue('Newest issue')
  await expect
    .poll(async () => {
      // The refresh is repeated in every round, since one click soon after the restart may come
      // before the page and the server are ready.
      await refresh()
      return titles()
    })
    .toEqual(['Hub issue', 'Lab pull', 'Newer issue', 'Newest issue'])

  // The GitHub rows must leave the open page without a refresh, and their titles must leave the
  // browser's storage as well.
  await provider.disconnect('github')
  await expect.poll(titles).toEqual(['Lab pull'])
  await expect.poll(() => page.evaluate(() => JSON.stringify(localStorage))).not.toContain('Hub issue')
}, 300_000)
