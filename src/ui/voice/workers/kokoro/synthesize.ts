import type { Samples } from '../messages.ts'
import { runtime, type InferenceSession } from '../runtime.ts'
import { splitPhonemes } from './chunks.ts'

/** The length of a row in the voice's style table, which has one row for each length of an input. */
const styleSize = 256
const lastStyleRow = 509

export interface Voice {
  session: InferenceSession
  /** The model's number for each sound. */
  tokenIds: ReadonlyMap<string, number>
  style: Float32Array
  speed: number
}

/** The pause between two chunks of speech, so that they don't run into each other. */
const pauseSamples = 2400

export async function synthesizePhonemes(phonemes: string, voice: Voice): Promise<Samples> {
  const parts: Float32Array[] = []
  for (const chunk of splitPhonemes(phonemes, (character) => voice.tokenIds.has(character), lastStyleRow)) {
    const ids = Array.from(chunk).flatMap((character) => voice.tokenIds.get(character) ?? [])
    if (ids.length === 0) continue
    if (parts.length > 0) parts.push(new Float32Array(pauseSamples))
    parts.push(await synthesizeChunk(ids, voice))
  }
  const waveform = new Float32Array(parts.reduce((sum, { length }) => sum + length, 0))
  let offset = 0
  for (const part of parts) {
    waveform.set(part, offset)
    offset += part.length
  }
  return waveform
}

async function synthesizeChunk(ids: readonly number[], { session, style, speed }: Voice): Promise<Float32Array> {
  const { Tensor } = runtime
  const row = style.slice(ids.length * styleSize, (ids.length + 1) * styleSize)
  const { waveform } = await session.run({
    input_ids: new Tensor('int64', BigInt64Array.from([0, ...ids, 0], BigInt), [1, ids.length + 2]),
    style: new Tensor('float32', row, [1, styleSize]),
    speed: new Tensor('float32', [speed], [1]),
  })
  if (!waveform) throw new Error('Kokoro returned no waveform')
  if (waveform.type !== 'float32') throw new Error('Kokoro waveform is not float32')
  const samples = (waveform.data as Float32Array).slice()
  waveform.dispose()
  return samples
}
