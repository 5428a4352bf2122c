import { once } from 'node:events'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { startBackendServer } from '#backend/server/http/http-server.ts'
import { issueRemoteSessionToken } from '#backend/server/http/remote-session-token.ts'
import { runTool } from '../../scripts/commands/tool.ts'
import { openScratchBackend } from './backend.ts'
import { pagePatienceMs, startBrowser } from './browser.ts'
import { temporaryFolder } from './folders.ts'
import { picturePages, watchPages } from './page-report.ts'
import { endProcessesNaming } from './processes.ts'
import { pageClient } from './requests.ts'
import type { terminalPage } from './terminal-page/page.tsx'

export interface TerminalPages extends AsyncDisposable {
  readonly root: BackendRoot
  /** Asks the back end as a page does. */
  readonly requests: ReturnType<typeof pageClient>
  /** A window that shows these terminals; it closes with the scope that holds it. */
  open(
    terminalIds: string[],
    options?: {
      width?: number
      height?: number
      plain?: boolean
      task?: string
      repository?: string
      bare?: number
      /** The window is that of a phone. */
      hasTouch?: boolean
    },
  ): Promise<TerminalPage>
}

export interface TerminalPage extends AsyncDisposable {
  readonly page: Page
  /** Types as a person does, once the terminal has the focus: before that, keys go nowhere. */
  type(text: string): Promise<void>
  /** Breaks the window's connections in the middle of whatever they carry. The next ones work. */
  cutConnections(): void
  call<Name extends keyof typeof terminalPage>(
    name: Name,
    ...args: Parameters<(typeof terminalPage)[Name]>
  ): Promise<Awaited<ReturnType<(typeof terminalPage)[Name]>>>
}

/** A back end in this process, with real terminals, and browser windows that show them as pages do. */
export async function openTerminalPages(
  /** The folder beside this file that holds the page. */
  pageName: 'terminal-page' | 'workspace-page' | 'code-page' | 'sync-page' | 'tree-page' = 'terminal-page',
  /** More arguments of the browser. */
  args: string[] = [],
): Promise<TerminalPages> {
  const folder = temporaryFolder({ 'pages/index.html': '' })
  const outDir = `${folder.path}/pages`
  await buildPage(fileURLToPath(new URL(pageName, import.meta.url)), outDir)
  // Shells read none of the start-up files of whoever runs the tests: some wait there for a lock.
  const home = process.env.HOME
  process.env.HOME = folder.path
  const root = openScratchBackend(folder.path, createRecordingLogger().logger)
  const server = await startBackendServer({ root, pagesFolder: outDir, port: 0, version: {} })
  const browser = await startBrowser({ args })
  const roads: Awaited<ReturnType<typeof openRoad>>[] = []
  const { token } = issueRemoteSessionToken(root.db, { role: 'owner' })

  return {
    root,
    requests: pageClient(`http://127.0.0.1:${server.port}`, token),
    async open(
      terminalIds,
      { width = 900, height = 600, plain = false, task, repository, bare, hasTouch = false } = {},
    ) {
      const road = await openRoad(server.port)
      roads.push(road)
      const page = await (
        await browser.newContext({ viewport: { width, height }, hasTouch, isMobile: hasTouch })
      ).newPage()
      page.setDefaultTimeout(pagePatienceMs)
      watchPages(page.context())
      const query = new URLSearchParams([['token', token], ...terminalIds.map((id) => ['terminal', id])])
      if (plain) query.set('plain', '')
      if (task !== undefined) query.set('task', task)
      if (bare !== undefined) query.set('bare', String(bare))
      if (repository !== undefined) query.set('repository', repository)
      await page.goto(`http://127.0.0.1:${road.port}/?${query}`)
      return {
        page,
        async type(text) {
          await page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' })
          await page.keyboard.type(text)
        },
        async [Symbol.asyncDispose]() {
          await picturePages()
          await page.context().close()
        },
        cutConnections: road.cut,
        call: (name, ...args) =>
          page.evaluate(
            ([method, given]) => {
              const { terminalPage: calls } = window as unknown as { terminalPage: typeof terminalPage }
              return (calls[method] as (...values: unknown[]) => never)(...given)
            },
            [name, args] as const,
          ),
      }
    },
    async [Symbol.asyncDispose]() {
      await browser[Symbol.asyncDispose]()
      for (const road of roads) road.close()
      await server.close()
      await root.shutdown({ endSessions: true })
      endProcessesNaming(folder.path)
      folder.remove()
      if (home === undefined) delete process.env.HOME
      else process.env.HOME = home
    },
  }
}

/**
 * The bundler gets a process of its own. It leaves hundreds of megabytes in memory, and the larger this process is, the longer
 * the system takes to start each git and shell out of it.
 */
async function buildPage(folder: string, outDir: string): Promise<void> {
  const options = ['--config', 'vite.config.ts', '--outDir', outDir, '--emptyOutDir', '--logLevel', 'error']
  const { ok, output } = await runTool('vite', ['build', folder, ...options], { NODE_ENV: 'production' })
  if (!ok) throw new Error(`The page could not be built:\n${output}`)
}

/** Carries the bytes of one window, until they are cut off. */
async function openRoad(port: number) {
  const sockets = new Set<Socket>()
  const cut = () => {
    for (const socket of sockets) socket.resetAndDestroy()
  }
  const road = createServer((near) => {
    const far = connect(port, '127.0.0.1')
    for (const [from, to] of [
      [near, far],
      [far, near],
    ] as const) {
      sockets.add(from)
      from.setNoDelay(true)
      from.pipe(to)
      from.on('error', () => to.destroy())
      from.on('close', () => {
        sockets.delete(from)
        to.destroy()
      })
    }
  })
  await once(road.listen(0, '127.0.0.1'), 'listening')
  return {
    port: (road.address() as AddressInfo).port,
    cut,
    close() {
      road.close()
      cut()
    },
  }
}
