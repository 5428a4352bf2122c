import { z } from 'zod'

export const speechPrecisions = ['fp32', 'fp16', 'q8', 'int8', 'q4', 'q4f16'] as const
export type SpeechPrecision = (typeof speechPrecisions)[number]

export const speechBackends = ['webgpu', 'wasm'] as const
export type SpeechBackend = (typeof speechBackends)[number]

/** What the catalogue of speech models pins for one model. */
export interface SpeechModelEntry {
  size: string
  revision: string
  availableDtypes: readonly SpeechPrecision[]
}

export type FindSpeechModel = (modelId: string) => SpeechModelEntry | undefined

const voiceModelRecordSchema = z.object({
  modelId: z.string(),
  size: z.string(),
  revision: z.string(),
  /** Milliseconds. */
  downloadedAt: z.number().min(0),
  bytes: z.number().min(0).max(5_000_000_000).nullish(),
  runtimeBackend: z.enum(speechBackends).nullish(),
  dtype: z.enum(speechPrecisions).nullish(),
})

/** A speech model that this machine has downloaded. */
export type VoiceModelRecord = z.infer<typeof voiceModelRecordSchema>

/** A record of another catalogue's revision is refused, so that the model is fetched again. */
export function isVoiceModelRecord(value: unknown, speechModelById: FindSpeechModel): value is VoiceModelRecord {
  const { data: record } = voiceModelRecordSchema.safeParse(value)
  const entry = record && speechModelById(record.modelId)
  if (!entry) return false
  return (
    record.size === entry.size &&
    record.revision === entry.revision &&
    (record.dtype == null || entry.availableDtypes.includes(record.dtype))
  )
}

const adapterText = z.string().max(512)

const voiceBenchmarkRecordSchema = z
  .object({
    fingerprint: z.object({ vendor: adapterText, architecture: adapterText, device: adapterText }),
    backend: z.enum(speechBackends),
    dtype: z.enum(speechPrecisions),
    /** Null when the model ran without the graphics processor. */
    tinyMsPerSecondOfAudio: z.number().nullable(),
    benchmarkedAt: z.number(),
    candidates: z
      .array(
        z.object({ dtype: z.enum(speechPrecisions), backend: z.enum(speechBackends), msPerSecondOfAudio: z.number() }),
      )
      .max(16),
  })
  .refine((record) => record.tinyMsPerSecondOfAudio !== null || record.backend === 'wasm')

/** How fast speech models run on this machine's graphics adapter. */
export type VoiceBenchmarkRecord = z.infer<typeof voiceBenchmarkRecordSchema>

export function isVoiceBenchmarkRecord(value: unknown): value is VoiceBenchmarkRecord {
  return voiceBenchmarkRecordSchema.safeParse(value).success
}
