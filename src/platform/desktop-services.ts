import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Shell } from './shell.ts'

/** What a desktop offers beside windows. A member that is null is missing there. */
export interface DesktopServices extends Pick<Shell, 'tray' | 'hotkeys' | 'notify'> {
  setLauncherCount: ((count: number) => void) | null
  close(): Promise<void>
}

export async function joinDesktopServices(logger: ScopedLogger): Promise<DesktopServices> {
  if (process.platform === 'linux') return (await import('./linux/linux-services.ts')).joinLinuxServices(logger)
  return (await import('./scripted/scripted-services.ts')).startScriptedServices(logger)
}
