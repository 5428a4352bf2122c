/*
 * Takes the worker in a real page through its whole life: loading before anything is installed,
 * failed and cancelled installs, a good install, speech with the hub stopped, and unloading. It is
 * one test because each stage builds on the files that the earlier ones stored or refused.
 */
import { expect, test } from 'vitest'
import { VoiceModelCatalog } from '#contract/voice-models/kokoro.ts'
import { kokoroSamplesPerToken } from '#test/kit/voice/kokoro-model.ts'
import { startModelHub } from '#test/kit/voice/model-hub.ts'
import { openVoicePage } from '#test/kit/voice/voice-page.ts'

test('Kokoro speaks what was installed and checked, and fetches nothing else', async () => {
  await using hub = await startModelHub()
  await using voice = await openVoicePage(hub, { gpu: true })
  let requests = 0
  // A request can have several replies, such as progress; the last one tells how it ended. Each
  // gets a new number as its id.
  const ask = async (request: { type: string; [field: string]: unknown }) =>
    (await voice.ask('kokoro', { ...request, requestId: `${++requests}` })).at(-1)!
  await voice.start('kokoro')
  const load = { type: 'load', precision: 'fp32' }
  expect(await ask(load)).toMatchObject({ type: 'error', message: 'onnx/model.onnx: not installed' })

  const install = { type: 'cache', precision: 'fp32', voiceIds: ['af_heart'] }
  const { repo, revision } = VoiceModelCatalog
  const model = `${repo}/resolve/${revision}/onnx/model.onnx`
  const content = hub.files.get(model)!
  // One bit flipped in the last byte keeps the length, so only the checksum can tell. The other
  // two are one byte too long and one too short.
  const failures = [
    {
      served: Uint8Array.from(content, (byte, index) => (index === content.length - 1 ? byte ^ 1 : byte)),
      message: 'checksum mismatch',
    },
    { served: Buffer.concat([content, Buffer.from('x')]), message: 'larger than the pinned manifest' },
    { served: content.subarray(1), message: `expected ${content.length} bytes, got ${content.length - 1}` },
  ]
  for (const { served, message } of failures) {
    hub.files.set(model, served)
    expect(await ask(install)).toMatchObject({ message: `onnx/model.onnx: ${message}`, reason: 'wrong-content' })
  }
  hub.files.delete(model)
  expect(await ask(install)).toMatchObject({ message: 'onnx/model.onnx: HTTP 404', reason: 'unreachable' })
  // Shows that none of the failed installs left a model behind that load would accept.
  expect(await ask(load)).toMatchObject({ message: 'onnx/model.onnx: not installed' })
  hub.files.set(model, content)
  hub.stalled.add(model)
  // Not awaited yet: the hub holds the model back, so this request stays open until it is
  // cancelled below.
  const stopped = voice.ask('kokoro', { ...install, requestId: 'stopped' })
  // Waits for a reply about the model file, so that the cancel arrives in the middle of its
  // download and not before it.
  await voice.page.waitForFunction(
    (path) => window.voicePage.replies.some(({ requestId, file }) => requestId === 'stopped' && file === path),
    VoiceModelCatalog.models.fp32.path,
  )
  await voice.send('kokoro', { type: 'cancel', targetRequestId: 'stopped' })
  expect((await stopped).at(-1)).toMatchObject({ type: 'cancelled' })
  expect(await ask(load)).toMatchObject({ message: 'onnx/model.onnx: not installed' })
  hub.stalled.clear()
  expect(await ask(install)).toMatchObject({ type: 'cached' })
  // What was whole the first time is not fetched again.
  expect(hub.requests.filter((path) => path.endsWith('af_heart.bin'))).toHaveLength(1)

  // From here on the hub can't answer, so loading and speaking have to manage with what is stored.
  await hub.stop()
  await voice.start('kokoro')
  expect(await ask(load)).toMatchObject({ type: 'load:done' })
  const say = (text: string) => ask({ type: 'synthesize', text, voiceId: 'af_heart', speed: 1 })
  // ˈA: two sounds between two silences, and the third row of the voice.
  expect(await say('A')).toMatchObject({
    waveform: { length: 4 * kokoroSamplesPerToken, peak: expect.closeTo(1 / 3, 3) },
  })
  // The text has 20 * 32 = 640 characters. More sound than 510 tokens give shows that its end
  // isn't cut off.
  const long = await say('Nobody has to read all of this. '.repeat(20))
  expect((long.waveform as { length: number }).length).toBeGreaterThan(510 * kokoroSamplesPerToken)
  // After this, speaking fails with an error until a model is loaded again.
  expect(await ask({ type: 'unload' })).toMatchObject({ type: 'unloaded' })
  expect(await say('A')).toMatchObject({ message: 'No Kokoro model is loaded' })
})
