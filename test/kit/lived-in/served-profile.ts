/*
 * Starts a back end in a scratch folder, fills it, serves it over HTTP and returns a client and a
 * sign-in address for it. Whatever needs cleaning up goes on one stack, which unwinds backwards:
 * server, back end, furnishing, folder.
 */
import { join } from 'node:path'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { startBackendServer } from '#backend/server/http/http-server.ts'
import { issueRemoteSessionToken } from '#backend/server/http/remote-session-token.ts'
import { pagesFolder } from '#server/built-files.ts'
import { openScratchBackend } from '../backend.ts'
import { temporaryFolder } from '../folders.ts'
import { pageClient } from '../requests.ts'
import { welcomedSettings } from '../welcomed-profile.ts'

/** A back end in this process, filled by `furnish`, and what lets pages into it. The pages must be built. */
export async function serveProfile<Furnishing extends Disposable>(furnish: (root: BackendRoot) => Promise<Furnishing>) {
  // If a later step throws, this disposes what has been put on the stack so far.
  await using stack = new AsyncDisposableStack()
  const folder = stack.use(temporaryFolder())
  const { logger } = createRecordingLogger()
  const root = openScratchBackend(folder.path, logger)
  root.settingsWriter.set('defaultWorktreeRoot', JSON.stringify(join(folder.path, 'worktrees')))
  root.settingsWriter.set('defaultTasksRoot', JSON.stringify(join(folder.path, 'tasks')))
  for (const [key, value] of Object.entries(welcomedSettings)) root.settingsWriter.set(key, value)
  const furnishing = stack.use(await furnish(root))
  // Deferred after the furnishing is on the stack, so the back end shuts down before the
  // repositories and agents that it uses disappear.
  stack.defer(() => root.shutdown({ endSessions: true }))
  // Port 0 lets the system pick a free one, which is read back from `server.port`.
  const server = await startBackendServer({ root, pagesFolder, port: 0, version: {} })
  stack.defer(() => server.close())
  const { token } = issueRemoteSessionToken(root.db, { role: 'owner' })
  const origin = `http://127.0.0.1:${server.port}`
  // Empties `stack`, so that returning disposes nothing. From here on the caller has to dispose
  // the result.
  const owned = stack.move()
  return {
    root,
    furnishing,
    requests: pageClient(origin, token),
    signInAddress: `${origin}/?token=${token}`,
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  }
}
