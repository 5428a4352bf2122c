/*
 * Makes a tiny speech model whose sound can be worked out from its input. The graph turns a token
 * id above zero into a beep and an id of zero into silence of the same length, then scales the
 * beeps by the largest value in the style row. Tokenizer and voice files are made to fit: no
 * listed sound has the id zero, and the rows differ in loudness.
 */
import { kokoroVoiceIds } from '#contract/voice-models/kokoro.ts'
import type { Files } from '../folders.ts'
import { encodeGraph } from './graph.ts'

/** Samples that each sound gets. */
export const kokoroSamplesPerToken = 1200

const sounds = ' ;:,.!?—…"()“”AIOQSTWYᵊabcdefhijklmnopqrstuvwxyzɐɑɔəɛɜɡɪŋɹʃʊʌʒʤʧˈˌθᵻæð'

/** The files of a Kokoro that beeps: once for each sound, as loud as the voice's style says. */
export function buildKokoroModel(): Files {
  // At 24,000 samples a second, 1,200 samples are 50 ms and exactly 22 waves of 440 Hz, so beeps
  // join without a jump.
  const beep = Array.from({ length: kokoroSamplesPerToken }, (_, index) =>
    Math.sin((2 * Math.PI * 440 * index) / 24_000),
  )
  // Ids 0, 5, 0 become 0, 1, 0, then three rows of 1,200 samples, joined to 3,600 with a beep in
  // the middle third. `speed` divides the loudness, not the length.
  const graph = encodeGraph({
    inputs: [
      { name: 'input_ids', type: 'int64', dims: [1, 'length'] },
      { name: 'style', type: 'float32', dims: [1, 256] },
      { name: 'speed', type: 'float32', dims: [1] },
    ],
    outputs: [{ name: 'waveform', type: 'float32', dims: [1, 'samples'] }],
    nodes: [
      { op: 'Cast', inputs: ['input_ids'], outputs: ['ids'], attributes: { to: 1 } },
      { op: 'Greater', inputs: ['ids', 'zero'], outputs: ['isSound'] },
      { op: 'Cast', inputs: ['isSound'], outputs: ['sound'], attributes: { to: 1 } },
      { op: 'ReduceMax', inputs: ['style'], outputs: ['loudness'], attributes: { axes: [1], keepdims: 1 } },
      { op: 'Mul', inputs: ['sound', 'loudness'], outputs: ['loudSounds'] },
      { op: 'Unsqueeze', inputs: ['loudSounds', 'lastAxis'], outputs: ['rows'] },
      { op: 'Mul', inputs: ['rows', 'beep'], outputs: ['beeps'] },
      { op: 'Reshape', inputs: ['beeps', 'flat'], outputs: ['joined'] },
      { op: 'Div', inputs: ['joined', 'speed'], outputs: ['waveform'] },
    ],
    constants: [
      { name: 'zero', type: 'float32', dims: [1], values: [0] },
      { name: 'lastAxis', type: 'int64', dims: [1], values: [2] },
      { name: 'beep', type: 'float32', dims: [1, 1, beep.length], values: beep },
      { name: 'flat', type: 'int64', dims: [2], values: [1, -1] },
    ],
  })
  // The longer an utterance, the quieter: a test hears which row was taken.
  const style = Float32Array.from({ length: 510 * 256 }, (_, index) => 1 / (1 + Math.floor(index / 256)))
  // Ids count from 1: the space gets 1 and `;` gets 2.
  const vocab = Object.fromEntries(Array.from(sounds, (sound, index) => [sound, index + 1]))
  // The voices share the same 510 rows of 256 floats: row 0 holds 1, row 1 a half, row 9 a tenth.
  return {
    'onnx/model.onnx': graph,
    'onnx/model_fp16.onnx': graph,
    'tokenizer.json': JSON.stringify({ model: { vocab } }),
    ...Object.fromEntries(kokoroVoiceIds.map((id) => [`voices/${id}.bin`, new Uint8Array(style.buffer)])),
  }
}
