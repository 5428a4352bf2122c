/*
 * Runs the speech workers against real models and judges what comes out: Whisper must write down a
 * recorded sentence and nothing for silence, and Kokoro must produce a sound of plausible length
 * and loudness. Each worker is started first, then told to fetch its model, and only then given
 * work. All requests go through one helper, which fails on an error reply.
 */
import assert from 'node:assert/strict'
import { whisperModels } from '#contract/voice-models/whisper.ts'
import { recordSound } from '#test/kit/voice/speech.ts'
import { openVoicePage } from '#test/kit/voice/voice-page.ts'
import type { Peer } from './run.ts'

/** Speech models with their real weights, from the public hub: the tests run on models of a few kilobytes. */
const voiceModels: Peer = {
  what: 'Whisper writes down a spoken sentence, and Kokoro speaks one',
  async run() {
    // The real hub, and the real files' digests.
    await using voice = await openVoicePage({ env: {}, pins: {} }, { gpu: true })
    let requests = 0
    const ask = async (
      name: 'whisper' | 'kokoro',
      request: { type: string; [field: string]: unknown },
      recording?: Buffer,
    ) => {
      // The last message is the outcome, and those before it are passed over. The number is put in
      // after the request's own fields, so each request has its own id: "1", then "2" and so on.
      const answer = (await voice.ask(name, { ...request, requestId: `${++requests}` }, recording)).at(-1)!
      assert.notEqual(answer.type, 'error', String(answer.message))
      return answer
    }

    const { size, modelId, revision } = whisperModels[0]!
    // Sent with each Whisper request, so that the model that was fetched is also the one that
    // transcribes.
    const model = { size, modelId, revision, webgpuDtype: 'q8' }
    await voice.start('whisper')
    await ask('whisper', { type: 'ensure-model', ...model })
    const speech = recordSound({ silence: 0.5 }, { say: 'Please open the front door.' }, { silence: 0.5 })
    const { result } = await ask('whisper', { type: 'transcribe', sampleRate: 16_000, ...model }, speech)
    assert.match((result as { text: string }).text, /open the front door/i)
    // Speech models tend to invent words where nobody speaks, so silence gets a check of its own.
    const silence = await ask(
      'whisper',
      { type: 'transcribe', sampleRate: 16_000, ...model },
      recordSound({ silence: 3 }),
    )
    assert.equal((silence.result as { text: string }).text, '')

    await voice.start('kokoro')
    await ask('kokoro', { type: 'cache', precision: 'fp32', voiceIds: ['af_heart'] })
    await ask('kokoro', { type: 'load', precision: 'fp32' })
    const spoken = await ask('kokoro', { type: 'synthesize', text: 'The tests pass.', voiceId: 'af_heart', speed: 1 })
    const { length, peak } = spoken.waveform as { length: number; peak: number }
    // Between 12,000 and 120,000 samples, which at Kokoro's 24,000 a second is half a second to
    // five seconds. The peak rules out a sound of the right length that nobody could hear.
    assert.ok(
      length > 24_000 / 2 && length < 24_000 * 5 && peak > 0.05,
      `It was silent, or never ended: ${length}, ${peak}`,
    )
  },
}

export default voiceModels
