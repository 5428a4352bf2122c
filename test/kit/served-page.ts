import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import type { Page } from 'playwright-core'
import { build } from 'vite'
import { temporaryFolder } from './folders.ts'
import type { TestServer } from './server.ts'

/**
 * Builds a page out of the folder `name` beside this file, and shows it as if the server had it: `address` takes the page's
 * own parameters. It goes with the scope that holds it.
 */
export async function openServedPage(
  page: Page,
  server: Pick<TestServer, 'origin'>,
  name: 'items-page' | 'lists-page' | 'plain-list' | 'plain-search',
) {
  const folder = temporaryFolder()
  await build({
    root: fileURLToPath(new URL(name, import.meta.url)),
    base: `/${name}/`,
    configFile: false,
    logLevel: 'error',
    plugins: [react()],
    build: { outDir: folder.path, emptyOutDir: true, target: 'esnext', chunkSizeWarningLimit: 10_000 },
  })
  await page.route(`${server.origin}/${name}/**`, (route) => {
    const { pathname } = new URL(route.request().url())
    return route.fulfill({ path: `${folder.path}/${pathname.slice(name.length + 2) || 'index.html'}` })
  })
  // The browser can't know that the page lies on this machine, and would keep it from the server's socket.
  await page.context().grantPermissions(['local-network-access'], { origin: server.origin })
  return {
    open: (parameters: Record<string, string>) =>
      page.goto(`${server.origin}/${name}/?${new URLSearchParams(parameters)}`),
    [Symbol.dispose]: () => folder[Symbol.dispose](),
  }
}
