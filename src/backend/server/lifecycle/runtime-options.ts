import { readMakerServices, type MakerServices } from '#backend/foundation/maker-services.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Trash } from '#backend/repos/files/trash.ts'
import { createRuntimeSettings, type RuntimeSettings } from '#backend/terminals/runtimes/runtime-settings.ts'
import type { DesktopPorts } from '../host/host-ports.ts'
import type { LogPackageHost } from '../host/log-bundle.ts'

/** What the program that starts a back end must tell it. */
export interface ServerStartOptions extends DesktopPorts {
  /** The folder for the files from which Orbiters and agents' bridges run. */
  runtimeRoot: string
  dataDir: string
  channel: string
  /** Whether it is a packed program, and not one that runs from a checkout of its sources. */
  packaged: boolean
  /** The folder of an installed Orvane, whose files are replaced by an update. */
  installRoot?: string
  qmBinaryPath?: string
  qmAlpha?: boolean
  qmEnv?: Readonly<Record<string, string>>
  /** Answers the port of this machine's own HTTP server. On a desktop, this starts the server. */
  getLocalServerPort: () => number | null | Promise<number>
  logger: ScopedLogger
  appInfo: { version: string }
  secrets: TextCipher
  /** The trash; only on a desktop. */
  trash?: Trash
  logPackageHost: Omit<LogPackageHost, 'appVersion' | 'channel'>
}

/** Encrypts texts so that only this person on this machine can read them. */
export interface TextCipher {
  encrypt(text: string): Buffer
  /**
   * Decrypts a text. Fails with a `LockedKeyError` while the keyring is locked, and with a `LostKeyError` when the key
   * is gone.
   */
  decrypt(sealed: Buffer): string
  /** Tries to read a locked keyring again. Only with `mayAsk` may the system ask the person something for that. */
  unlock(options: { mayAsk: boolean }): Promise<boolean>
}

/** The options from which a back end is built. */
export interface ServerRuntimeOptions extends DesktopPorts {
  /** The data folder of the profile. */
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
  /** What usage events say about the program. */
  telemetry: { source: string; appInfo: { version: string } }
  /** Whether agents may be put to sleep while nobody is looking. */
  idleWhileUnattended: boolean
}

/** The channel of a program that runs from its sources. */
export const sourceChannel = 'source'
/** The channel of a program that was packed for people without the sources. */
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
