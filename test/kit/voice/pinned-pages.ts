/*
 * Builds the product's pages into a temporary folder, with the hub's pins laid over the product's,
 * then serves them on a free local port until the caller disposes of the result.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { serveStaticUi } from '#backend/server/http/static-ui.ts'
import { withEnvironment } from '../environment.ts'
import { temporaryFolder } from '../folders.ts'
import type { ModelHub } from './model-hub.ts'
import { pinModelsOf } from './voice-page.ts'

/** The product's pages, which take the hub's small models for the real ones. A server that gets `env` shows them. */
export async function servePinnedPages(
  hub: Pick<ModelHub, 'env' | 'pins'>,
): Promise<AsyncDisposable & { env: NodeJS.ProcessEnv }> {
  // Whatever throws before `move` leaves this stack to clean up what is already open.
  await using opened = new AsyncDisposableStack()
  const folder = opened.use(temporaryFolder()).path
  {
    using _ = withEnvironment({ NODE_ENV: 'production' })
    // Workers are bundled with plugins of their own, so the pins have to be given twice.
    await build({
      configFile: fileURLToPath(new URL('../../../vite.config.ts', import.meta.url)),
      logLevel: 'error',
      plugins: [pinModelsOf(hub)],
      worker: { plugins: () => [pinModelsOf(hub)] },
      build: { outDir: folder, minify: false },
    })
  }
  opened.use(withEnvironment(hub.env))
  const server = createServer((request, response) => {
    const { pathname } = new URL(request.url ?? '/', 'http://localhost')
    void serveStaticUi(folder, pathname, request, response)
  })
  // Port 0 lets the system choose, so the address is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  // Disposal runs backwards: server, environment, folder. Open connections are cut, or `close`
  // would wait for them.
  opened.defer(() => {
    server.closeAllConnections()
    return new Promise((resolve) => server.close(() => resolve()))
  })
  const stay = opened.move()
  return {
    env: { ...hub.env, ORVANE_PAGES_SERVER: `http://127.0.0.1:${(server.address() as AddressInfo).port}` },
    [Symbol.asyncDispose]: () => stay.disposeAsync(),
  }
}
