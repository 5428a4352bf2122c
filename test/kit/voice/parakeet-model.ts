/*
 * Builds a speech model small enough to foretell, as two ONNX graphs and a word list. The encoder
 * reduces the 128 bands of each frame to their mean, and the decoder compares that mean with 0.3.
 * Above it, the decoder looks up in a table what follows the last token; otherwise it answers the
 * blank. Table and vocabulary both take a token's place in `words` as its id.
 */
import type { Files } from '../folders.ts'
import { encodeGraph } from './graph.ts'

/**
 * Order matters: each word is followed by its neighbour, and the blank has to be last, since
 * `blank` is taken from the length.
 */
const words = ['▁read', '▁the', '▁man', 'ual', '<blk>']
const durations = 5
const sure = 10

/** The files of a Parakeet that writes its next word whenever it hears something, until it has none left. */
export function buildParakeetModel(): Files {
  const encoder = encodeGraph({
    inputs: [
      { name: 'audio_signal', type: 'float32', dims: ['batch', 128, 'frames'] },
      { name: 'length', type: 'int64', dims: ['batch'] },
    ],
    outputs: [
      { name: 'outputs', type: 'float32', dims: ['batch', 1, 'frames'] },
      { name: 'encoded_lengths', type: 'int64', dims: ['batch'] },
    ],
    nodes: [
      { op: 'ReduceMean', inputs: ['audio_signal'], outputs: ['outputs'], attributes: { axes: [1], keepdims: 1 } },
      { op: 'Identity', inputs: ['length'], outputs: ['encoded_lengths'] },
    ],
  })
  const blank = words.length - 1
  // One row holds five token scores, then five duration scores: `scores(0, 4)` puts 10 at index 0
  // and at index 5 + 4 = 9. So the beginning gives `▁read` with duration 4, `▁read` gives `▁the`
  // with 0, and `ual` gives the blank with 1.
  const scores = (token: number, duration: number) =>
    Array.from({ length: words.length + durations }, (_, index) =>
      index === token || index === words.length + duration ? sure : 0,
    )
  // After the last word comes nothing; the blank also stands for the beginning.
  const heard = words.map((_, last) =>
    last === blank ? scores(0, 4) : last === blank - 1 ? scores(blank, 1) : scores(last + 1, 0),
  )
  // The states pass through the decoder unchanged, so besides the sound it goes by the last token
  // alone.
  const state = [2, 'batch', 4] as const
  const decoder = encodeGraph({
    inputs: [
      { name: 'encoder_outputs', type: 'float32', dims: ['batch', 1, 'frames'] },
      { name: 'targets', type: 'int32', dims: ['batch', 'tokens'] },
      { name: 'target_length', type: 'int32', dims: ['batch'] },
      { name: 'input_states_1', type: 'float32', dims: state },
      { name: 'input_states_2', type: 'float32', dims: state },
    ],
    outputs: [
      { name: 'outputs', type: 'float32', dims: ['batch', 'tokens', words.length + durations] },
      { name: 'output_states_1', type: 'float32', dims: state },
      { name: 'output_states_2', type: 'float32', dims: state },
    ],
    nodes: [
      { op: 'Greater', inputs: ['encoder_outputs', 'loud'], outputs: ['isLoud'] },
      { op: 'Gather', inputs: ['heard', 'targets'], outputs: ['next'], attributes: { axis: 0 } },
      { op: 'Where', inputs: ['isLoud', 'next', 'silence'], outputs: ['outputs'] },
      { op: 'Identity', inputs: ['input_states_1'], outputs: ['output_states_1'] },
      { op: 'Identity', inputs: ['input_states_2'], outputs: ['output_states_2'] },
    ],
    constants: [
      { name: 'loud', type: 'float32', dims: [1], values: [0.3] },
      { name: 'heard', type: 'float32', dims: [words.length, words.length + durations], values: heard.flat() },
      { name: 'silence', type: 'float32', dims: [1, 1, words.length + durations], values: scores(blank, 1) },
    ],
  })
  return {
    'encoder-model.fp16.onnx': encoder,
    'decoder_joint-model.int8.onnx': decoder,
    'vocab.txt': words.map((word, id) => `${word} ${id}\n`).join(''),
  }
}
