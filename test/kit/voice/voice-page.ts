import { fileURLToPath } from 'node:url'
import { chromium, type Page } from 'playwright-core'
import { build, type Plugin } from 'vite'
import { serveStaticUi } from '#backend/server/http/static-ui.ts'
import { pinnedFiles } from '#contract/voice-models/pins.ts'
import type { VoiceRuntime } from '#main/native/voice-runtime.ts'
import { serveVoiceModels } from '#main/voice/voice-runtime.ts'
import { createPageServer } from '#platform/chromium/page-server.ts'
import { localOrigin } from '#platform/shell.ts'
import { voiceRuntime } from '../../../scripts/build/voice-runtime.ts'
import { browserOptions } from '../browser.ts'
import { withEnvironment } from '../environment.ts'
import { temporaryFolder } from '../folders.ts'
import type { ModelHub } from './model-hub.ts'
import type { VoiceReply, voicePage } from './page/page.ts'

/** The graphics processor in software, without half precision. Without these switches there is none. */
export const softwareGpu = ['--enable-unsafe-webgpu', '--use-webgpu-adapter=swiftshader']

type WorkerName = Parameters<(typeof voicePage)['start']>[0]

export interface VoicePage extends AsyncDisposable {
  page: Page
  start(name: WorkerName): Promise<void>
  /** Answers all replies to the request; the last one ends it. */
  ask(
    name: WorkerName,
    request: { requestId: string; type: string; [field: string]: unknown },
    recording?: Buffer,
  ): Promise<VoiceReply[]>
  /** Sends a request that nobody answers by its id. */
  send(name: WorkerName, request: { type: string; [field: string]: unknown }, recording?: Buffer): Promise<void>
  /** Resolves with the first reply of the type. */
  waitFor(type: string): Promise<VoiceReply>
}

type PublishedModels = Pick<ModelHub, 'pins'> & { env: Partial<ModelHub['env']> }

/**
 * A build's pins for the hub's models. Nothing that the product reads at run time could change what it takes for a
 * model's true content.
 */
export const pinModelsOf = ({ pins }: Pick<ModelHub, 'pins'>): Plugin => ({
  name: 'test-pins',
  load: {
    filter: { id: /voice-models\/pins\.ts$/ },
    handler: () => `export const pinnedFiles = ${JSON.stringify({ ...pinnedFiles, ...pins })}`,
  },
})

export interface VoicePageOptions {
  gpu?: boolean
  /** An application that keeps the models for its windows, of which the page is one. */
  host?: VoiceRuntime
}

/** The voice workers in a page of their own, as the product builds and serves them. */
export async function openVoicePage(
  hub: PublishedModels,
  { gpu = false, host }: VoicePageOptions = {},
): Promise<VoicePage> {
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
  opened.use(withEnvironment(hub.env))
  const server = createPageServer((path, response) => serveStaticUi(folder, path, { headers: {} }, response))
  opened.defer(() => server.close())
  if (host) serveVoiceModels(server, host)
  const args = [
    `--host-resolver-rules=MAP *.localhost:80 127.0.0.1:${await server.listen()}`,
    ...(gpu ? softwareGpu : []),
  ]
  // A profile that lies in the memory alone has no room for a model.
  const profile = opened.use(temporaryFolder()).path
  const browser = await chromium.launchPersistentContext(profile, browserOptions(args))
  opened.defer(() => browser.close())
  const page = await browser.newPage()
  page.on('console', (message) => {
    if (process.env.SHOW_CONSOLE) console.log(message.text())
  })
  await page.goto(localOrigin)
  await page.waitForFunction('window.voicePage')

  const base64 = (recording?: Buffer) => recording?.toString('base64')
  const stay = opened.move()
  return {
    page,
    start: (name) => page.evaluate((given) => window.voicePage.start(...given), [name, host !== undefined] as const),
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
