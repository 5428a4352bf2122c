import type { Browser } from 'playwright-core'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBackendServer } from '#backend/server/http/http-server.ts'
import { issueRemoteSessionToken } from '#backend/server/http/remote-session-token.ts'
import { pagesFolder } from '#server/built-files.ts'
import type { Files } from '../kit/folders.ts'
import { createRepository } from '../kit/repositories.ts'
import { pageClient } from '../kit/requests.ts'
import { scriptedAgent } from '../kit/scripted-agent.ts'
import { openProfile } from './many-tasks.ts'

/** A back end of its own in this process, and a window of it. */
export async function openWindow(browser: Browser, files?: Files) {
  await using stack = new AsyncDisposableStack()
  const repository = stack.use(await createRepository(files))
  const scripted = stack.use(scriptedAgent({}))
  const profile = stack.use(openProfile(0, repository.path))
  const { root, repoId } = profile
  const server = await startBackendServer({ root, pagesFolder, port: 0, version: {} })
  stack.defer(() => server.close())
  const { token } = issueRemoteSessionToken(root.db, { role: 'owner' })
  const origin = `http://127.0.0.1:${server.port}`
  const requests = pageClient(origin, token)
  const agent = { id: 'a', name: 'A', ...scripted, env: {}, kind: 'acp' }
  await requests.app.setSetting(customAgentsKey, JSON.stringify([agent]))
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 }, reducedMotion: 'reduce' })
  await page.goto(`${origin}/?token=${token}`)
  await page.waitForSelector('[data-slot=top-bar]')
  const owned = stack.move()
  return {
    db: root.db,
    events: root.events,
    repoId,
    repoPath: repository.path,
    requests,
    page,
    launch: async (taskName: string) => {
      const reply = `Hello from ${taskName}`
      const { task, worktrees } = await requests.app.launchTask({
        taskName,
        prompt: `say ${reply}`,
        adapterId: 'custom:a',
        repos: [{ repoId, repoPath: repository.path, strategy: 'new-branch', branchName: taskName.toLowerCase() }],
      })
      const { worktreeId, worktreePath } = worktrees[0]!
      return { id: task.id, reply, worktreeId, worktreePath }
    },
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  }
}
