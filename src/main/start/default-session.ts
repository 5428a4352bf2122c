import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import type { Session } from '#platform/shell.ts'
import type { NativeChannels } from '../native/channels.ts'
import { createVoiceRuntimeChannels, type VoiceRuntime } from '../native/voice-runtime.ts'
import { installMediaPermissionPolicy } from './media-permissions.ts'
import type { StartMarks } from './start-marks.ts'

export interface SessionServices extends Pick<StartMarks, 'mark'> {
  defaultSession: Pick<Session, 'onPermissionCheck'>
  /** A window shows the pages of that origin, because its person connected it to another machine. */
  isConnected: (origin: string) => boolean
  logger: ScopedLogger
  createVoiceRuntime: () => VoiceRuntime
  migrateGpuProfile: (runtime: VoiceRuntime) => Promise<unknown>
  /** Shows the runtime to the rest of the desktop. */
  mirrorVoiceRuntime: (runtime: VoiceRuntime) => void
  installArtifactPreview: () => void
  registerVoiceRuntimeIpc: (runtime: VoiceRuntime) => void
}

/** What pages find in their browser beside the back end. Its steps need what stands before them. */
export async function installSessionServices(deps: SessionServices): Promise<void> {
  const { defaultSession, logger, mark } = deps
  installMediaPermissionPolicy(defaultSession, deps.isConnected, logger.child('permissions'))
  mark('media permission policy installed')

  const runtime = deps.createVoiceRuntime()
  try {
    await deps.migrateGpuProfile(runtime)
  } catch (err) {
    logger.child('voice-runtime').warn('failed to migrate desktop GPU profile', { err })
  }
  deps.mirrorVoiceRuntime(runtime)
  deps.installArtifactPreview()
  deps.registerVoiceRuntimeIpc(runtime)
  mark('voice runtime installed')
}

export interface DefaultSessionContext extends Pick<
  SessionServices,
  'defaultSession' | 'isConnected' | 'logger' | 'mark'
> {
  offer: (channels: NativeChannels) => void
  tellPages: (event: string) => void
  createVoiceRuntime: () => VoiceRuntime
  /** Shows the runtime to whoever serves its files. */
  mirrorVoiceRuntime: (runtime: VoiceRuntime) => void
  /** Serves pages that agents made, away from ours. */
  serveArtifacts: (artifacts: BackendRoot['artifactPreview']) => void
}

const gpuProfileKey = 'voice.gpuProfile'

export function initDefaultSession(
  context: DefaultSessionContext,
  { db, artifactPreview }: Pick<BackendRoot, 'db' | 'artifactPreview'>,
): Promise<void> {
  const { defaultSession, isConnected, logger, mark, offer, tellPages } = context
  return installSessionServices({
    defaultSession,
    isConnected,
    logger,
    mark,
    createVoiceRuntime: context.createVoiceRuntime,
    migrateGpuProfile: (runtime) => runtime.migrateGpuProfile(db.getSettingParsed(gpuProfileKey)),
    mirrorVoiceRuntime: context.mirrorVoiceRuntime,
    installArtifactPreview: () => context.serveArtifacts(artifactPreview),
    registerVoiceRuntimeIpc: (runtime) => offer(createVoiceRuntimeChannels(runtime, tellPages)),
  })
}
