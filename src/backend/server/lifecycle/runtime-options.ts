import { readMakerServices, type MakerServices } from '#backend/foundation/maker-services.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Trash } from '#backend/repos/files/trash.ts'
import { createRuntimeSettings, type RuntimeSettings } from '#backend/terminals/runtimes/runtime-settings.ts'
import type { DesktopPorts } from '../host/host-ports.ts'
import type { LogPackageHost } from '../host/log-bundle.ts'

/** What the program that starts a back end knows. */
export interface ServerStartOptions extends DesktopPorts {
  /** Holds what Orbiters and agents' bridges run from. */
  runtimeRoot: string
  dataDir: string
  channel: string
  /** False for a program that runs in a checkout of its sources. */
  packaged: boolean
  /** The folder of an installed Orvane, whose files an update replaces. */
  installRoot?: string
  qmBinaryPath?: string
  qmAlpha?: boolean
  qmEnv?: Readonly<Record<string, string>>
  /** The port of this machine's own HTTP server, once there is one. The desktop starts its server when it is asked. */
  getLocalServerPort: () => number | null | Promise<number>
  logger: ScopedLogger
  appInfo: { version: string }
  secrets: TextCipher
  /** Only a desktop has one. */
  trash?: Trash
  logPackageHost: Omit<LogPackageHost, 'appVersion' | 'channel'>
}

/** Seals texts so that only this person on this machine can read them back. */
export interface TextCipher {
  encrypt(text: string): Buffer
  /** Fails with a `LockedKeyError` while the keyring is locked, and with a `LostKeyError` when the key is gone. */
  decrypt(sealed: Buffer): string
  /** Looks whether a locked keyring can be read by now. Only with `mayAsk` may that put a question to the person. */
  unlock(options: { mayAsk: boolean }): Promise<boolean>
}

/** What a back end is built from. */
export interface ServerRuntimeOptions extends DesktopPorts {
  /** The profile's own folder. */
  dataDir: string
  logger: ScopedLogger
  secrets: TextCipher
  trash: Trash | undefined
  logPackageHost: LogPackageHost
  makerServices: MakerServices
  orbiterRuntime: RuntimeSettings
  installRoot?: string
  agentRuntime: { sourceRoot: string; packaged: boolean }
  qmBinaryPath?: string
  qmAlpha?: boolean
  qmEnv?: Readonly<Record<string, string>>
  channel: string
  getLocalServerPort: ServerStartOptions['getLocalServerPort']
  /** What usage events say of the program that sends them. */
  telemetry: { source: string; appInfo: { version: string } }
  /** Agents may be put to sleep while nobody looks. */
  idleWhileUnattended: boolean
}

/** The channel of a program that runs from its sources. */
export const sourceChannel = 'source'
/** The channel of what was packed for people who have no sources. */
export const releaseChannel = 'production'

export function buildServerRuntimeOptions({
  runtimeRoot,
  dataDir,
  channel,
  packaged,
  installRoot,
  qmBinaryPath,
  qmAlpha,
  qmEnv,
  getLocalServerPort,
  logger,
  appInfo,
  secrets,
  trash,
  systemNotifier,
  hostOperations,
  afterStart,
  logPackageHost,
}: ServerStartOptions): ServerRuntimeOptions {
  const isSourceRun = !packaged || channel === sourceChannel
  const orbiterRuntime = createRuntimeSettings({ sourceFolder: runtimeRoot, dataDir, isSourceRun })
  return {
    dataDir,
    makerServices: readMakerServices(process.env),
    orbiterRuntime,
    ...(installRoot !== undefined && { installRoot }),
    agentRuntime: { sourceRoot: orbiterRuntime.sourceRoot, packaged },
    qmBinaryPath,
    qmAlpha,
    qmEnv,
    channel,
    getLocalServerPort,
    logger,
    telemetry: { source: 'orvane', appInfo },
    idleWhileUnattended: true,
    secrets,
    trash,
    systemNotifier,
    hostOperations,
    afterStart,
    logPackageHost: { ...logPackageHost, appVersion: appInfo.version, channel },
  }
}
