import { readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isVoiceBenchmarkRecord, isVoiceModelRecord, type VoiceModelRecord } from '#common/records/speech-model.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import { speechModelById } from '#contract/voice-models/whisper.ts'
import { voiceModelsHost } from '#contract/desktop-channels/host-bridge.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { readModelSources } from '#backend/foundation/model-sources.ts'
import { createFetchOpener } from '#backend/providers/clients/core/open-fetch.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Session } from '#platform/shell.ts'
import { detectorFiles, detectorPath } from '#ui/voice/models/runtime-files.ts'
import type { VoiceRuntime } from '../native/voice-runtime.ts'
import { createModelFiles } from './model-files.ts'

export interface VoiceRuntimeOptions {
  /** The profile's data folder. */
  dataDir: string
  /** The folder of the pages. */
  uiDir: string
  logger: ScopedLogger
  env?: NodeJS.ProcessEnv
}

/** A file can have a gigabyte, and may come slowly. */
const downloadMs = 2 * 60 * 60_000

/**
 * Keeps the speech model of all windows, and how fast models run here. Pages of other machines may ask for it, so what they
 * bring is held against the catalogue before it is stored or becomes a path.
 */
export function createVoiceRuntime({ dataDir, uiDir, logger, env = process.env }: VoiceRuntimeOptions): VoiceRuntime {
  const folder = join(dataDir, 'voice')
  const files = createModelFiles({
    folder: join(folder, 'models'),
    hub: readModelSources(env).hub,
    findModel: speechModelById,
    openFetch: createFetchOpener(env, downloadMs),
  })
  const modelFile = join(folder, 'model.json')
  const profileFile = join(folder, 'gpu-profile.json')

  /** Reads a stored record; null when it is damaged, or of another catalogue. */
  async function read<Value>(path: string, isValid: (value: unknown) => value is Value): Promise<Value | null> {
    const text = await readFile(path, 'utf8').catch(() => null)
    if (text === null) return null
    try {
      const value: unknown = JSON.parse(text)
      if (isValid(value)) return value
    } catch {
      // Told below.
    }
    logger.warn('a stored record of the speech models is not readable', { path })
    return null
  }

  const isModel = (value: unknown): value is VoiceModelRecord => isVoiceModelRecord(value, speechModelById)
  const isProfile = (value: unknown): value is object => isVoiceBenchmarkRecord(value)
  const clearActiveModel = () => rm(modelFile, { force: true })

  const runtime: VoiceRuntime = {
    serveModelFile: (request) => files.answer(request),
    async ensureVadRuntime() {
      // They come with the pages.
      await Promise.all(detectorFiles.map((name) => stat(join(uiDir, detectorPath, name))))
    },
    getActiveModel: () => read(modelFile, isModel),
    async setActiveModel(model) {
      if (!isModel(model)) throw new Error('Invalid speech model')
      await replaceFile(modelFile, JSON.stringify(model))
      await files.keepOnly(model.modelId, model.revision)
    },
    clearActiveModel,
    async deleteModel(descriptor) {
      const modelId = textOf(recordOf(descriptor)?.modelId) ?? ''
      if (!speechModelById(modelId)) throw new Error('Invalid speech model')
      await files.remove(modelId)
      if ((await read(modelFile, isModel))?.modelId === modelId) await clearActiveModel()
    },
    getGpuProfile: () => read(profileFile, isProfile),
    async setGpuProfile(profile) {
      if (!isProfile(profile)) throw new Error('Invalid GPU profile')
      await replaceFile(profileFile, JSON.stringify(profile))
    },
    async migrateGpuProfile(stored) {
      if (isProfile(stored) && !(await read(profileFile, isProfile))) await runtime.setGpuProfile(stored as never)
    },
  }
  return runtime
}

/** Windows load the models from an origin that only this machine's browser knows. */
export const serveVoiceModels = (session: Pick<Session, 'serve'>, runtime: VoiceRuntime): void =>
  void session.serve(voiceModelsHost, (request) => runtime.serveModelFile(request))
