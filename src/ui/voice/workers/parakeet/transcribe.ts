/*
 * Turns speech samples into text with the two sessions of a loaded model. Speech is cut into
 * parts, and each part goes through features, encoder and greedy decoding before the next one
 * starts; then the texts are joined and the timings added up. The decoder hears one encoded frame
 * at a time and is handed the states that it gave in an earlier step. A cancel takes effect
 * between these stages and before each decoder step, not in the middle of a session's run.
 */
import { speechSampleRate } from '#ui/voice/sample-rate.ts'
import type { ParakeetResult, Samples } from '../messages.ts'
import { readFloats } from '../model-outputs.ts'
import type { InferenceSession, Tensor } from '../runtime.ts'
import { cutSpeech } from '../cut-speech.ts'
import { createFloatTensor, createIntegerTensor, describeInput } from '../tensors.ts'
import { decodeGreedily } from './decode.ts'
import { computeFeatures, melBands } from './features.ts'
import type { ParakeetVocabulary } from './vocabulary.ts'

export interface ParakeetModel {
  encoder: InferenceSession
  /** The decoder and the joint network, which are one graph. */
  decoder: InferenceSession
  vocab: ParakeetVocabulary
}

/**
 * The keys are the names of the decoder's inputs, so that the states can be spread into a run as
 * they are.
 */
type States = Record<'input_states_1' | 'input_states_2', Tensor>

type Transcription = Omit<ParakeetResult, 'queueMs'>

/**
 * Longer speech is cut into parts: the encoder compares each moment with every other one, and would run out of graphics
 * memory.
 */
const longestPartSeconds = 120

export async function transcribeSpeech(
  model: ParakeetModel,
  audio: Samples,
  signal: AbortSignal,
  onEncoded: () => void,
): Promise<Transcription> {
  const parts: Transcription[] = []
  // One part at a time keeps the texts in spoken order and only one part in the encoder.
  // `onEncoded` is called once for each part.
  for (const part of cutSpeech(audio, longestPartSeconds))
    parts.push(await transcribePart(model, part, signal, onEncoded))
  const sumOf = (time: Exclude<keyof Transcription, 'text'>) => parts.reduce((sum, part) => sum + part[time], 0)
  // Parts without words are dropped before joining: "a", "" and "b" become "a b" with a single
  // space. The total is the sum of the parts' times, so the cutting itself is not in it.
  return {
    text: parts
      .map(({ text }) => text)
      .filter(Boolean)
      .join(' '),
    melMs: sumOf('melMs'),
    encoderMs: sumOf('encoderMs'),
    decoderMs: sumOf('decoderMs'),
    decoderSteps: sumOf('decoderSteps'),
    audioMs: sumOf('audioMs'),
    totalMs: sumOf('totalMs'),
  }
}

async function transcribePart(
  model: ParakeetModel,
  audio: Samples,
  signal: AbortSignal,
  onEncoded: () => void,
): Promise<Transcription> {
  const start = performance.now()
  const features = computeFeatures(audio)
  const melMs = performance.now() - start
  signal.throwIfAborted()

  const encodingStart = performance.now()
  const encoded = await encode(model.encoder, features)
  const encoderMs = performance.now() - encodingStart
  // The signal is not given to the encoder, so a cancel during its run is noticed here, before any
  // decoding starts.
  signal.throwIfAborted()
  onEncoded()

  const { decoder, vocab } = model
  const joint = createJoint(decoder, encoded)
  // Counts only the time in the joint function, including the making of its tensors; the rest of
  // the decoding shows only in `totalMs`.
  let decoderMs = 0
  const { ids, steps } = await decodeGreedily({
    frames: encoded.length,
    vocabularySize: vocab.size,
    blankId: vocab.blankId,
    initialState: {
      input_states_1: emptyState(decoder, 'input_states_1'),
      input_states_2: emptyState(decoder, 'input_states_2'),
    },
    async run(frame, lastToken, state) {
      signal.throwIfAborted()
      const stepStart = performance.now()
      const step = await joint(frame, lastToken, state)
      decoderMs += performance.now() - stepStart
      return step
    },
  })
  // Tokens carry their own leading spaces, so they are joined with nothing between them and the
  // space before the first word is trimmed: " read" and " the" give "read the". An id without a
  // text adds nothing.
  return {
    text: ids
      .map((id) => vocab.tokens[id] ?? '')
      .join('')
      .trim(),
    melMs,
    encoderMs,
    decoderMs,
    decoderSteps: steps,
    audioMs: (audio.length / speechSampleRate) * 1000,
    totalMs: performance.now() - start,
  }
}

interface EncodedSpeech {
  values: Float32Array
  /** The number of values in a frame. Neighbouring values of a frame lie `stride` apart. */
  size: number
  /**
   * The number of frames in the tensor, of which only the first `length` hold speech.
   */
  stride: number
  length: number
}

async function encode(
  encoder: InferenceSession,
  { values, frames }: ReturnType<typeof computeFeatures>,
): Promise<EncodedSpeech> {
  const { outputs, encoded_lengths } = await encoder.run({
    audio_signal: createFloatTensor(describeInput(encoder, 'audio_signal').type, values, [1, melBands, frames]),
    length: createIntegerTensor(describeInput(encoder, 'length').type, [frames], [1]),
  })
  const dims = outputs?.dims ?? []
  // The rest relies on one recording with the shape [1, size, frames]. A missing output has no
  // dims and fails here too.
  if (!outputs || dims.length !== 3 || dims[0] !== 1) {
    throw new Error(`Unexpected encoder output dims ${dims.join(',')}`)
  }
  const [, size, stride] = dims as [number, number, number]
  // The encoder's own count may come as a bigint, hence `Number`. Without a count all frames are
  // used, and the limit keeps the decoder from reading past the last frame.
  const length = Math.min(Number(encoded_lengths?.data[0] ?? stride), stride)
  return { values: readFloats(outputs), size, stride, length }
}

const emptyState = (decoder: InferenceSession, name: string): Tensor => {
  // The shape comes from the model: dims of [2, 1, 640], for example, would give 1,280 zeros.
  const { type, dims } = describeInput(decoder, name)
  return createFloatTensor(type, new Float32Array(dims.reduce((product, size) => product * size, 1)), dims)
}

/**
 * Answers a function that runs one step of the decoder. Its tensors' buffers are made once and filled anew for each
 * step.
 */
function createJoint(decoder: InferenceSession, { values, size, stride }: EncodedSpeech) {
  const frameType = describeInput(decoder, 'encoder_outputs').type
  const targetType = describeInput(decoder, 'targets').type
  const targetLength = createIntegerTensor(describeInput(decoder, 'target_length').type, [1], [1])
  // Shared by all steps, so one step must be over before the next one is started.
  const column = new Float32Array(size)
  return async (frame: number, lastToken: number, state: States) => {
    // The values of a frame are spread over the tensor: with a stride of 100, frame 3 is gathered
    // from 3, 103, 203 and so on.
    for (let row = 0; row < size; row++) column[row] = values[row * stride + frame]!
    const { outputs, output_states_1, output_states_2 } = await decoder.run({
      encoder_outputs: createFloatTensor(frameType, column, [1, size, 1]),
      targets: createIntegerTensor(targetType, [lastToken], [1, 1]),
      target_length: targetLength,
      ...state,
    })
    // The output states take the names of the inputs, ready for the next step.
    return {
      scores: readFloats(outputs!),
      state: { input_states_1: output_states_1!, input_states_2: output_states_2! },
    }
  }
}
