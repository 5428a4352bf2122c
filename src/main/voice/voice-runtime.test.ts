/*
 * Tests the voice runtime from its file answers up to a page that transcribes speech. Requests go
 * straight to serveModelFile, with a local hub in place of the public one, and the folder on disk
 * shows what was kept. Several tests stop the hub halfway, so that whatever still works afterwards
 * must come from that folder. Others check that records brought by pages are refused unless they
 * match the catalogue, and that settings outlive the runtime that wrote them.
 */
import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, onTestFinished, test } from 'vitest'
import { voiceModelsHost } from '#contract/desktop-channels/host-bridge.ts'
import { whisperModels } from '#contract/voice-models/whisper.ts'
import { createTestLogger } from '#platform/chromium/testing/test-shell.ts'
import { servedOrigin } from '#platform/shell.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import { skipWithout } from '#test/kit/system-programs.ts'
import { startModelHub } from '#test/kit/voice/model-hub.ts'
import { recordSound } from '#test/kit/voice/speech.ts'
import { openVoicePage } from '#test/kit/voice/voice-page.ts'
import { createVoiceRuntime } from './voice-runtime.ts'

const [tiny] = whisperModels
const { size, modelId, revision } = tiny!
/**
 * Size, id and revision are those of the catalogue, so this record is accepted as it stands. The
 * tests below spoil one field at a time.
 */
const record = { size, modelId, revision, downloadedAt: 1, dtype: 'q8' }
const profile = {
  fingerprint: { vendor: 'v', architecture: 'a', device: 'd' },
  backend: 'webgpu',
  dtype: 'fp16',
  tinyMsPerSecondOfAudio: 20,
  benchmarkedAt: 1,
  candidates: [],
}

test('an install fetches a model once for all windows, and others read it without the hub', async () => {
  await using hub = await startModelHub()
  using folder = temporaryFolder()
  const runtime = createVoiceRuntime({ dataDir: folder.path, uiDir: '', logger: createTestLogger(), env: hub.env })
  const file = 'onnx/encoder_model_quantized.onnx'
  // Reads the body to its end, which is also what drives a download to completion, and reports the
  // status and the number of bytes.
  const ask = async (path: string, init?: RequestInit) => {
    const response = await runtime.serveModelFile(new Request(`${servedOrigin(voiceModelsHost)}/${path}`, init))
    return [response.status, Buffer.from(await response.arrayBuffer()).length]
  }
  const address = `${modelId}/resolve/${revision}/${file}`
  const content = hub.files.get(address)!
  const { length } = content

  // Without the download parameter a missing file is refused, and the 9 bytes are the text "Not
  // Found".
  expect(await ask(address)).toEqual([404, 9])
  // A request with a range only learns the size from the hub. The page gets a single placeholder
  // byte, and nothing is stored.
  expect(await ask(`${address}?download=1`, { headers: { range: 'bytes=0-0' } })).toEqual([206, 1])
  // Here the hub itself has no such file. Its status is passed on with an empty body, hence 0
  // bytes instead of 9.
  expect(await ask(`${modelId}/resolve/${revision}/vocab.json?download=1`)).toEqual([404, 0])
  const models = join(folder.path, 'voice/models')
  // Large enough that the cancel after the first chunk comes in the middle of the download.
  hub.files.set(address, Buffer.alloc(20_000_000))
  const broken = await runtime.serveModelFile(new Request(`${servedOrigin(voiceModelsHost)}/${address}?download=1`))
  const reader = broken.body!.getReader()
  await reader.read()
  await reader.cancel()
  // The folder was made for the download, but neither the file nor its partial copy may remain in
  // it.
  await expect.poll(() => readdirSync(join(models, modelId, revision, 'onnx'))).toEqual([])
  hub.files.set(address, content)
  const unread = await runtime.serveModelFile(new Request(`${servedOrigin(voiceModelsHost)}/${address}?download=1`))
  // Cancelled before anything was read. The download must be settled all the same, or later
  // requests for this path would wait for it without end.
  await unread.body!.cancel()

  const both = [ask(`${address}?download=1`), ask(`${address}?download=1`)]
  expect(await Promise.all(both)).toEqual([
    [200, length],
    [200, length],
  ])
  await hub.stop()
  expect(await ask(address)).toEqual([200, length])
  // The file is found under main as well, although it was stored under the revision from the
  // catalogue.
  expect(await ask(`${modelId}/resolve/main/${file}`)).toEqual([200, length])
  // A model outside the catalogue is refused before any fetch. An attempt to reach the stopped hub
  // would have given 502.
  expect(await ask('other/model/resolve/main/config.json?download=1')).toEqual([404, 9])

  await runtime.setActiveModel(record)
  await runtime.deleteModel(record)
  // Deleting the active model clears the choice along with the files, so nothing points at a model
  // that is gone.
  expect([await runtime.getActiveModel(), existsSync(join(models, modelId))]).toEqual([null, false])
})

test("a model is fetched through the person's proxy", async () => {
  const file = `${modelId}/resolve/${revision}/config.json`
  const hub = { hostNames: ['hub.test'], handle: () => ({ body: 'a model' }) }
  await using hosts = await startHosts([hub])
  using folder = temporaryFolder()
  // The name hub.test exists only among the hosts started here, so the text can arrive only by way
  // of their proxy settings.
  const env = { ...hosts.env, ORVANE_MODEL_HUB_URL: 'http://hub.test' }
  const runtime = createVoiceRuntime({ dataDir: folder.path, uiDir: '', logger: createTestLogger(), env })
  const request = new Request(`${servedOrigin(voiceModelsHost)}/${file}?download=1`)
  expect(await (await runtime.serveModelFile(request)).text()).toBe('a model')
})

test('a file of a model is whole, whenever Node collects its garbage', async () => {
  await using hub = await startModelHub()
  // The file is already there but empty. A size of 0 counts as missing, so it is fetched again
  // instead of being served.
  using folder = temporaryFolder({ [`voice/models/${modelId}/${revision}/config.json`]: '' })
  const runtime = createVoiceRuntime({ dataDir: folder.path, uiDir: '', logger: createTestLogger(), env: hub.env })
  const address = `${modelId}/resolve/${revision}/config.json`
  const answer = await runtime.serveModelFile(new Request(`${servedOrigin(voiceModelsHost)}/${address}?download=1`))
  setFlagsFromString('--expose-gc')
  // The flag affects only contexts made after it was set, so gc is taken from a new one. It then
  // runs over and over between the answer and the reading of its body.
  const collecting = setInterval(runInNewContext('gc') as () => void)
  onTestFinished(() => clearInterval(collecting))
  expect(Buffer.from(await answer.arrayBuffer())).toEqual(hub.files.get(address))
})

test('what pages bring is held against the catalogue', async () => {
  using folder = temporaryFolder({ 'profile/app.db': 'the person’s work' })
  const options = { uiDir: folder.path, logger: createTestLogger(), env: {} }
  const dataDir = join(folder.path, 'profile')
  const runtime = createVoiceRuntime({ dataDir, ...options })
  // Nothing at all, a revision that is not the one in the catalogue, and an id that climbs out of
  // the folder.
  for (const wrong of [null, { ...record, revision: 'main' }, { ...record, modelId: '../../..' }]) {
    await expect(runtime.setActiveModel(wrong)).rejects.toThrow('Invalid speech model')
  }
  // An id becomes a path below voice/models, so '../..' would lead to the data folder itself, with
  // the person's database in it.
  for (const id of ['../..', '', 'onnx-community']) {
    await expect(runtime.deleteModel({ ...record, modelId: id })).rejects.toThrow('Invalid speech model')
  }
  await expect(runtime.setGpuProfile({ ...profile, backend: 'cpu' })).rejects.toThrow('Invalid GPU profile')
  await expect(runtime.ensureVadRuntime()).rejects.toThrow('ENOENT')
  // The refusals come before the disk is touched: the database is still there, and no voice folder
  // was made.
  expect(readdirSync(dataDir)).toEqual(['app.db'])

  await runtime.setActiveModel(record)
  // A broken old profile is dropped without an error, since a migration must not get in the way of
  // a fresh start.
  await runtime.migrateGpuProfile({ broken: true })
  expect(await runtime.getGpuProfile()).toBeNull()
  await runtime.migrateGpuProfile(profile)
  // A migration never replaces a profile that is already stored: benchmarkedAt is still 1 below,
  // not 2.
  await runtime.migrateGpuProfile({ ...profile, benchmarkedAt: 2 })
  // A second runtime on the same folder has nothing in memory, so its answers prove what was
  // written to disk.
  const next = createVoiceRuntime({ dataDir, ...options })
  expect([await next.getActiveModel(), await next.getGpuProfile()]).toEqual([record, profile])
  // A file that is not valid JSON reads as no active model and does not make the call fail.
  writeFileSync(join(dataDir, 'voice/model.json'), '{')
  expect(await next.getActiveModel()).toBeNull()
})

test('the speech model of a window comes from the application, and never through its own cache', async ({ skip }) => {
  skipWithout('espeak-ng', skip)
  await using hub = await startModelHub()
  using folder = temporaryFolder()
  const host = createVoiceRuntime({ dataDir: folder.path, uiDir: '', logger: createTestLogger(), env: hub.env })
  await using voice = await openVoicePage(hub, { host })
  const model = { size, modelId, revision, webgpuDtype: 'q8' }
  // A request can bring several messages, and the last one holds its result.
  const ask = async (type: string, recording?: Buffer) =>
    (await voice.ask('whisper', { type, requestId: type, sampleRate: 16_000, ...model }, recording)).at(-1)
  const sentence = recordSound({ say: 'Read the fine manual, please.' })

  await voice.start('whisper')
  // Transcribing does not install anything: without stored files it fails, and the hub has seen no
  // request.
  expect(await ask('transcribe', sentence)).toMatchObject({ type: 'error' })
  expect(hub.requests).toEqual([])
  expect(await ask('ensure-model')).toMatchObject({ type: 'ensure-model:done' })
  await hub.stop()
  // Started anew after the hub has gone, so the model has to be loaded from the files that the
  // host kept.
  await voice.start('whisper')
  expect(await ask('transcribe', sentence)).toMatchObject({ result: { text: 'read the fine manual' } })
  // The page has made no cache of its own, so the application's copy is the only one.
  expect(await voice.page.evaluate(() => caches.keys())).toEqual([])
})
