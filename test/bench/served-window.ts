/*
 * Sets up what a browser benchmark needs: a repository, a scripted agent, a back end in this
 * process and a signed-in page that shows its top bar. `furnish` is handed to `serveProfile`, and
 * what it made comes back as `served.furnishing`, which `openWindow` returns along with the page
 * and a `launch`. The page isn't on the stack, so it stays open until the caller closes the
 * browser.
 */
import type { Browser } from 'playwright-core'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import type { Files } from '../kit/folders.ts'
import { serveProfile } from '../kit/lived-in/served-profile.ts'
import { createRepository } from '../kit/repositories.ts'
import { scriptedAgent } from '../kit/scripted-agent.ts'

/** One repository, and an agent that does what its prompts say. */
async function furnish({ db, settingsWriter }: BackendRoot, files?: Files) {
  using made = new DisposableStack()
  const { path: repoPath } = made.use(await createRepository(files))
  const agent = { id: 'a', name: 'A', ...made.use(scriptedAgent({})), env: {}, kind: 'acp' }
  settingsWriter.set(customAgentsKey, JSON.stringify([agent]))
  const { id: repoId } = db.addRepo({ path: repoPath, name: 'shop', trusted: true })
  // From here the returned object owns the repository and the agent. `move` empties `made`, so
  // leaving the function releases nothing, whereas a throw further up releases what was made so
  // far.
  const owned = made.move()
  return { repoId, repoPath, [Symbol.dispose]: () => owned.dispose() }
}

/** A back end of its own in this process, and a window of it. */
export async function openWindow(browser: Browser, files?: Files) {
  await using stack = new AsyncDisposableStack()
  const served = stack.use(await serveProfile((root) => furnish(root, files)))
  const { root, requests, signInAddress } = served
  const { repoId, repoPath } = served.furnishing
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 }, reducedMotion: 'reduce' })
  await page.goto(signInAddress)
  await page.waitForSelector('[data-slot=top-bar]')
  const owned = stack.move()
  return {
    db: root.db,
    events: root.events,
    repoId,
    repoPath,
    requests,
    page,
    // The agent answers `say X` with `X`, so the returned `reply` is the text to wait for. A task
    // named `Shop` gets the branch `shop`.
    launch: async (taskName: string) => {
      const reply = `Hello from ${taskName}`
      const { task, worktrees } = await requests.app.launchTask({
        taskName,
        prompt: `say ${reply}`,
        adapterId: 'custom:a',
        repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: taskName.toLowerCase() }],
      })
      const { worktreeId, worktreePath } = worktrees[0]!
      return { id: task.id, reply, worktreeId, worktreePath }
    },
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  }
}
