import type { QwenEngine, QwenRevision } from './engines.ts'
import { pinnedFile, type PinnedFile } from './pinned-file.ts'

interface QwenModel {
  /** The model's folder, below that of the family. */
  dir: string
  /** The revisions, newest first. An installed copy may still be on an older one. */
  revisions: readonly [QwenRevision, ...QwenRevision[]]
}

interface VerificationRecording extends PinnedFile {
  language: string
  text: string
}

/** Stands in for a revision's id until a revision is published. */
const unpublished = '0'.repeat(40)

function describeRevision(engine: QwenEngine): QwenRevision {
  const pin = (path: Parameters<typeof pinnedFile<QwenEngine>>[1]) => pinnedFile(engine, path)
  return {
    id: unpublished,
    extra: [pin('README.md')],
    shared: [
      pin('prompt_config.json'),
      pin('mel_filters.json'),
      pin('tokenizer_config.json'),
      pin('config.json'),
      pin('tokenizer.json'),
      pin('embed_tokens.int8.bin'),
      pin('embed_scales.f32.bin'),
    ],
    variants: {
      q4: {
        encoder: pin('encoder.onnx'),
        decoderInit: pin('decoder_init.int4.onnx'),
        decoderStep: pin('decoder_step.int4.onnx'),
        weights: pin('decoder_weights.int4.data'),
      },
      q4f16: {
        encoder: pin('encoder.fp16.onnx'),
        decoderInit: pin('decoder_init.q4f16.onnx'),
        decoderStep: pin('decoder_step.q4f16.onnx'),
        weights: pin('decoder_weights.q4f16.data'),
      },
    },
  }
}

/** Recognizers of many languages, exported for the browser. Only our file host has them. */
export const VoiceModelManifest: {
  prefix: string
  verification: VerificationRecording
  models: Readonly<Record<QwenEngine, QwenModel>>
} = {
  prefix: 'voice-models/qwen3-asr',
  /** A recording by which one tests whether a model hears what is said. */
  verification: {
    path: 'verification/librispeech-1272-128104-0001.wav',
    bytes: 154_124,
    sha256: null,
    language: 'en',
    text: "NOR IS MISTER QUILTER'S MANNER LESS INTERESTING THAN HIS MATTER",
  },
  models: {
    'qwen3-asr-0.6b': { dir: '0.6b', revisions: [describeRevision('qwen3-asr-0.6b')] },
    'qwen3-asr-1.7b': { dir: '1.7b', revisions: [describeRevision('qwen3-asr-1.7b')] },
  },
}
