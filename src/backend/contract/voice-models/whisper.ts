import type { SpeechPrecision } from '#common/records/speech-model.ts'
import type { WhisperModel } from './engines.ts'

/** The precision that runs without a graphics processor. */
export const whisperWasmDtype = 'q8'

const megabytes = (sizes: Partial<Record<SpeechPrecision, number>>) =>
  Object.fromEntries(Object.entries(sizes).map(([dtype, size]) => [dtype, size * 1_000_000]))

const availableDtypes = ['fp32', 'fp16', 'q8', 'q4'] as const

/**
 * The sizes of Whisper, smallest first. Their sizes in bytes are approximate and only tell a person what to expect: no
 * file is checked against them.
 */
export const whisperModels: readonly WhisperModel[] = [
  {
    size: 'tiny',
    modelId: 'onnx-community/whisper-tiny',
    revision: 'ff4177021cc41f7db950912b73ea4fdf7d01d8e7',
    availableDtypes,
    bytes: megabytes({ fp32: 155, fp16: 79, q8: 44, q4: 99 }),
  },
  {
    size: 'base',
    modelId: 'onnx-community/whisper-base',
    revision: '1846881b6b3a3024392c1eea3ad983695bc23925',
    availableDtypes,
    bytes: megabytes({ fp32: 294, fp16: 149, q8: 80, q4: 145 }),
  },
  {
    size: 'small',
    modelId: 'onnx-community/whisper-small',
    revision: '36050c46d777d46dc4b5f43f6d90574fc38f8732',
    availableDtypes,
    bytes: megabytes({ fp32: 972, fp16: 488, q8: 253, q4: 302 }),
  },
]

export const speechModelById = (modelId: string): WhisperModel | undefined =>
  whisperModels.find((model) => model.modelId === modelId)
