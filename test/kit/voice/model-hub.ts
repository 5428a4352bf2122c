import { hash } from 'node:crypto'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { whisperModels } from '#contract/voice-models/whisper.ts'
import type { Files } from '../folders.ts'
import { VoiceModelCatalog } from '#contract/voice-models/kokoro.ts'
import { qwenEngines } from '#contract/voice-models/engines.ts'
import { VoiceModelManifest } from '#contract/voice-models/qwen.ts'
import { parakeetCatalog } from '#contract/voice-models/parakeet.ts'
import { buildKokoroModel } from './kokoro-model.ts'
import { buildParakeetModel } from './parakeet-model.ts'
import { buildQwenModel } from './qwen-model.ts'
import { buildWhisperModel, type Phrase } from './whisper-model.ts'

/** Stands in for the public model hub, with models of a few kilobytes. It goes with the scope that holds it. */
export interface ModelHub extends AsyncDisposable {
  /** The environment of a program that is to fetch its models here. */
  env: { ORVANE_MODEL_HUB_URL: string; ORVANE_FILE_HOST_URL?: string }
  /** Paths that were asked for, oldest first. */
  requests: string[]
  /** Contents by `OWNER/MODEL/resolve/REVISION/FILE`; a test may change them. */
  files: Map<string, Uint8Array>
  /** Paths of which only the first half ever comes. */
  stalled: Set<string>
  /** What a build for tests has in the place of the real files' sizes and digests, by family and path. */
  pins: Record<string, Record<string, [bytes: number, sha256: string]>>
  /** Ends the hub: nothing answers there any more. */
  stop(): Promise<void>
}

export interface ModelHubOptions {
  phrases?: readonly Phrase[]
  /** Also stands in for the maker's file host, which alone has Qwen3-ASR. */
  isFileHost?: boolean
}

export async function startModelHub({ phrases, isFileHost = false }: ModelHubOptions = {}): Promise<ModelHub> {
  const files = new Map<string, Uint8Array>()
  const publish = (folder: string, contents: Files) => {
    for (const [path, content] of Object.entries(contents)) files.set(`${folder}/${path}`, Buffer.from(content))
  }
  const pins: ModelHub['pins'] = {}
  const pin = (family: string, contents: Files) => {
    const pinned = Object.entries(contents).map(([path, content]) => {
      const bytes = Buffer.from(content)
      return [path, [bytes.length, hash('sha256', bytes)]] as const
    })
    pins[family] = Object.fromEntries(pinned) as ModelHub['pins'][string]
  }
  const publishPinned = (family: string, catalog: { repo: string; prefix: string }, revision: string, model: Files) => {
    publish(isFileHost ? `${catalog.prefix}/${revision}` : `${catalog.repo}/resolve/${revision}`, model)
    pin(family, model)
  }
  publishPinned('kokoro', VoiceModelCatalog, VoiceModelCatalog.revision, buildKokoroModel())
  publishPinned('parakeet', parakeetCatalog, parakeetCatalog.revisions[0].id, buildParakeetModel())
  if (isFileHost) {
    for (const engine of qwenEngines) {
      // Content that both had would stay for the other one when one is removed.
      const qwen = { ...buildQwenModel(), 'config.json': JSON.stringify({ engine }) }
      const { dir, revisions } = VoiceModelManifest.models[engine]
      publish(`${VoiceModelManifest.prefix}/${dir}/${revisions[0].id}`, qwen)
      pin(engine, qwen)
    }
  }
  const whisper = buildWhisperModel(phrases)
  for (const { modelId, revision } of whisperModels) publish(`${modelId}/resolve/${revision}`, whisper)

  const requests: string[] = []
  const stalled = new Set<string>()
  const server = createServer((request, response) => {
    const path = decodeURIComponent(request.url ?? '/').slice(1)
    response.setHeader('Access-Control-Allow-Origin', '*')
    response.setHeader('Access-Control-Allow-Headers', '*')
    if (request.method === 'OPTIONS') return void response.writeHead(204).end()
    requests.push(path)
    const content = files.get(path)
    if (!content) return void response.writeHead(404).end('Entry not found')
    const isFirstByte = request.headers.range === 'bytes=0-0'
    const body = isFirstByte ? content.subarray(0, 1) : content
    response.writeHead(isFirstByte ? 206 : 200, {
      'Content-Length': body.length,
      ...(isFirstByte && { 'Content-Range': `bytes 0-0/${content.length}` }),
    })
    if (stalled.has(path)) response.write(body.subarray(0, body.length / 2))
    else response.end(body)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  const address = `http://127.0.0.1:${port}`
  const stop = async () => {
    server.closeAllConnections()
    if (server.listening) await new Promise((resolve) => server.close(resolve))
  }
  return {
    env: { ORVANE_MODEL_HUB_URL: address, ...(isFileHost && { ORVANE_FILE_HOST_URL: address }) },
    requests,
    files,
    stalled,
    pins,
    stop,
    [Symbol.asyncDispose]: stop,
  }
}
