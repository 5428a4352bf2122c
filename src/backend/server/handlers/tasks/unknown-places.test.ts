/*
 * Checks when an agent may start in a folder and when its person is asked for trust first. Refused
 * starts are compared with the exact location that would have to be trusted; then that trust is
 * given and the same kind of start must work. Sessions are mostly started directly on the server's
 * agent service, while trust is given through the page's requests.
 */
import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { outcomeOf } from '../git/testing/git-page.ts'
import { openTaskPage, scriptedAdapterId as adapterId } from './testing/task-page.ts'

vi.setConfig({ testTimeout: 180_000 })

/**
 * Makes a folder apart from the test repository, together with the refusal expected for it. The
 * nested `inner` folder serves to show how far trust in the outer one reaches.
 */
function openOutside() {
  const outside = temporaryFolder({ '.mcp.json': '{}', 'inner/a.txt': '' })
  onTestFinished(() => outside.remove())
  const location = { kind: 'path' as const, id: outside.path }
  return { path: outside.path, location, refusal: { code: 'REPO_UNTRUSTED', data: { locations: [location] } } }
}

test('no agent starts in a folder that its person has not trusted, whichever repository it is said to belong to', async () => {
  const { root, app, at, agent, prompts, repository } = await openTaskPage()
  const { path, location, refusal } = openOutside()
  const start = (place: { repoId?: string; worktreePath: string }) =>
    root.agent.startSession({ adapterId, initialPrompt: 'Look', ...place })
  await expect(start({ worktreePath: path })).rejects.toMatchObject(refusal)
  // Naming the trusted repository does not help, because the path lies outside it.
  await expect(start({ repoId: at.repoId, worktreePath: path })).rejects.toMatchObject(refusal)

  // A repository of its own counts, and not the trusted one around it.
  const vendored = join(repository.path, 'vendored')
  mkdirSync(vendored)
  await repository.git('init', '--quiet', vendored)
  // Added without the trusted flag. The refusal then names this repository by its id and not the
  // path, although the folder sits inside a trusted one.
  const { id } = root.db.addRepo({ path: vendored, name: 'vendored' })
  await expect(start({ repoId: at.repoId, worktreePath: vendored })).rejects.toMatchObject({
    data: { locations: [{ kind: 'repo', id }] },
  })
  // All three refusals came before any agent was contacted.
  expect(agent.received('initialize')).toEqual([])

  await app.trustLocations([location])
  // Trust was given to the outer folder, and a folder within it is covered too.
  await start({ worktreePath: join(path, 'inner') })
  await prompts(1)
  expect(await outcomeOf(app.trustLocations([{ kind: 'path', id: '/' }]))).toBe('trusted-folder-refused')
})

test('whoever goes on with a conversation from outside is asked about its folder, and then does', async () => {
  const { root, app, prompts } = await openTaskPage()
  const { path, location, refusal } = openOutside()
  const [id, now] = [crypto.randomUUID(), new Date().toISOString()]
  // The session is written straight to the database with no task or repository, so its folder is
  // all there is to decide by.
  root.db.saveSessionMetadata({ id, adapterId, worktreePath: path, createdAt: now, lastActiveAt: now })
  await expect(root.agent.sendPrompt(id, { text: 'Go on' })).rejects.toMatchObject(refusal)
  // Sending a prompt and reconnecting are separate ways back into a conversation, and both must
  // ask.
  await expect(root.agent.reconnectSession(id)).rejects.toMatchObject(refusal)
  await app.trustLocations([location])
  await root.agent.sendPrompt(id, { text: 'Go on' })
  await prompts(1)
})

test('nobody is asked about the folders that Orvane has made for agents, nor about their home', async () => {
  const { root, app, prompts } = await openTaskPage()
  await app.launchTask({ prompt: 'Without a repository', adapterId, repos: [] })
  await root.agent.startPanelSession({ adapterId, initialPrompt: 'Where is the cart?' })
  await root.agent.startSession({ adapterId, worktreePath: homedir(), initialPrompt: 'Tidy up' })
  // Three starts give three prompts although this test never grants trust to anything.
  expect(await prompts(3)).toHaveLength(3)
})
