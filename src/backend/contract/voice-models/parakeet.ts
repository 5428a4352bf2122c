import type { PinnedRevision } from './engines.ts'
import { pinnedFile, type PinnedFile } from './pinned-file.ts'

interface ParakeetRevision extends PinnedRevision {
  files: Readonly<Record<'encoder' | 'decoderJoint' | 'vocabulary', PinnedFile>>
}

const files = {
  encoder: pinnedFile('parakeet', 'encoder-model.fp16.onnx'),
  decoderJoint: pinnedFile('parakeet', 'decoder_joint-model.int8.onnx'),
  vocabulary: pinnedFile('parakeet', 'vocab.txt'),
}

/** A recognizer of 25 European languages. */
export const parakeetCatalog = {
  /** The model's place on the public model hub. */
  repo: 'ysdede/parakeet-tdt-0.6b-v3-onnx',
  /** The folder of the pinned copies on our file host. */
  prefix: 'voice-models/parakeet-tdt-0.6b-v3',
  license: 'CC-BY-4.0',
  /** The revisions, newest first. An installed copy may still be on an older one. */
  revisions: [{ id: 'e5356bf6e24bdb7a269536b0e9e7869bc034b893', shared: Object.values(files), files }] as readonly [
    ParakeetRevision,
    ...ParakeetRevision[],
  ],
}
