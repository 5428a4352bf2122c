import { join } from 'node:path'
import type { Browser, Page } from 'playwright-core'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { startBackendServer } from '#backend/server/http/http-server.ts'
import { issueRemoteSessionToken } from '#backend/server/http/remote-session-token.ts'
import { pagesFolder } from '#server/built-files.ts'
import { openScratchBackend } from '../backend.ts'
import { temporaryFolder } from '../folders.ts'
import { watchPages } from '../page-report.ts'
import { pageClient } from '../requests.ts'
import { welcomedSettings } from '../welcomed-profile.ts'

/** A back end in this process, filled by `furnish`, and the way of pages into it. The pages must be built. */
export async function serveProfile<Furnishing extends Disposable>(furnish: (root: BackendRoot) => Promise<Furnishing>) {
  await using stack = new AsyncDisposableStack()
  const folder = stack.use(temporaryFolder())
  const { logger, lines } = createRecordingLogger()
  const root = openScratchBackend(folder.path, logger)
  root.settingsWriter.set('defaultWorktreeRoot', JSON.stringify(join(folder.path, 'worktrees')))
  for (const [key, value] of Object.entries(welcomedSettings)) root.settingsWriter.set(key, value)
  const furnishing = stack.use(await furnish(root))
  stack.defer(() => root.shutdown({ endSessions: true }))
  const server = await startBackendServer({ root, pagesFolder, port: 0, version: {} })
  stack.defer(() => server.close())
  const { token } = issueRemoteSessionToken(root.db, { role: 'owner' })
  const origin = `http://127.0.0.1:${server.port}`
  const owned = stack.move()
  return {
    root,
    origin,
    furnishing,
    lines,
    requests: pageClient(origin, token),
    async openPage(browser: Browser): Promise<Page> {
      const context = await browser.newContext({ viewport: { width: 1280, height: 800 }, reducedMotion: 'reduce' })
      watchPages(context)
      const page = await context.newPage()
      await page.goto(`${origin}/?token=${token}`)
      await page.waitForSelector('[data-slot=top-bar]')
      return page
    },
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  }
}
