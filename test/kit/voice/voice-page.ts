import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { fileURLToPath } from 'node:url'
import { chromium, type Page } from 'playwright-core'
import { build, type Plugin } from 'vite'
import { serveStaticUi } from '#backend/server/http/static-ui.ts'
import { pinnedFiles } from '#contract/voice-models/pins.ts'
import { findBrowser } from '#platform/chromium/find-browser.ts'
import { voiceRuntime } from '../../../scripts/build/voice-runtime.ts'
import { temporaryFolder } from '../folders.ts'
import type { ModelHub } from './model-hub.ts'
import type { VoiceReply, voicePage } from './page/page.ts'

/** The graphics processor in software, without half precision. Without these switches there is none. */
const softwareGpu = ['--enable-unsafe-webgpu', '--use-webgpu-adapter=swiftshader']

type WorkerName = Parameters<(typeof voicePage)['start']>[0]

export interface VoicePage extends AsyncDisposable {
  page: Page
  start(name: WorkerName): Promise<void>
  /** Answers all replies to the request; the last one ends it. */
  ask(name: WorkerName, request: { requestId: string; type: string }, recording?: Buffer): Promise<VoiceReply[]>
  /** For requests that nobody answers by their id. */
  send(name: WorkerName, request: { type: string; [field: string]: unknown }, recording?: Buffer): Promise<void>
  /** Resolves with the first reply of the type. */
  waitFor(type: string): Promise<VoiceReply>
}

/** Nothing that the product reads at run time could change what it takes for a model's true content. */
const pinModelsOf = ({ pins }: ModelHub): Plugin => ({
  name: 'test-pins',
  load: {
    filter: { id: /voice-models\/pins\.ts$/ },
    handler: () => `export const pinnedFiles = ${JSON.stringify({ ...pinnedFiles, ...pins })}`,
  },
})

/** The voice workers in a page of their own, as the product builds and serves them. */
export async function openVoicePage(hub: ModelHub, { gpu = false } = {}): Promise<VoicePage> {
  await using opened = new AsyncDisposableStack()
  const folder = opened.use(temporaryFolder()).path
  await build({
    root: fileURLToPath(new URL('page', import.meta.url)),
    configFile: false,
    logLevel: 'error',
    plugins: [voiceRuntime(), pinModelsOf(hub)],
    worker: { format: 'es', plugins: () => [pinModelsOf(hub)] },
    build: { outDir: folder, emptyOutDir: true, target: 'esnext', minify: false, chunkSizeWarningLimit: 10_000 },
  })
  const names = Object.keys(hub.env)
  const before = Object.fromEntries(
    names.flatMap((name) => process.env[name] ?? []).map((value, index) => [names[index], value]),
  )
  Object.assign(process.env, hub.env)
  opened.defer(() => {
    for (const name of names) delete process.env[name]
    Object.assign(process.env, before)
  })
  const server = createServer((request, response) => {
    const { pathname } = new URL(request.url ?? '/', 'http://localhost')
    serveStaticUi(folder, pathname, request, response).catch(() => response.destroy())
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  opened.defer(() => {
    server.closeAllConnections()
    server.close()
  })
  const browser = await chromium.launch({ executablePath: findBrowser()!, args: gpu ? softwareGpu : [] })
  opened.defer(() => browser.close())
  const page = await browser.newPage()
  page.on('console', (message) => {
    if (process.env.SHOW_CONSOLE) console.log(message.text())
  })
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`)
  await page.waitForFunction('window.voicePage')

  const base64 = (recording?: Buffer) => recording?.toString('base64')
  const stay = opened.move()
  return {
    page,
    start: (name) => page.evaluate((each) => window.voicePage.start(each), name),
    ask: (name, request, recording) =>
      page.evaluate((given) => window.voicePage.ask(...given), [name, request, base64(recording)] as const),
    send: (name, request, recording) =>
      page.evaluate((given) => window.voicePage.send(...given), [name, request, base64(recording)] as const),
    async waitFor(type) {
      const found = await page.waitForFunction(
        (wanted) => window.voicePage.replies.find((reply) => reply.type === wanted),
        type,
      )
      return (await found.jsonValue()) as VoiceReply
    },
    [Symbol.asyncDispose]: () => stay.disposeAsync(),
  }
}

declare global {
  interface Window {
    voicePage: typeof import('./page/page.ts').voicePage
  }
}
