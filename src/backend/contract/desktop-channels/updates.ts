/**
 * The steps in which a newer version arrives: it is downloaded, compared with what the maker announced, and unpacked.
 */
export const updatePhases = ['downloading', 'verifying', 'preparing'] as const

export interface UpdateDownloadProgress {
  version: string | null
  phase: (typeof updatePhases)[number]
  /** Null while no bytes are counted. */
  progress: { transferred: number; total: number; bytesPerSecond: number | null } | null
}

/** `waiting` is for tool calls of agents that still run. */
export const restartPhases = ['idle', 'waiting', 'installing'] as const
export type RestartPhase = (typeof restartPhases)[number]

export interface UpdateStatus {
  /** The version that is ready to be installed. */
  version: string | null
  downloaded: boolean
  requiresAdminInstall: boolean
  download: UpdateDownloadProgress | null
  restart: { phase: RestartPhase; activeToolCalls: number }
}

export type UpdaterOperation = 'check' | 'download' | 'install'

export type CheckOutcome = 'update-found' | 'up-to-date' | 'failed'

type Subscribe<Args extends unknown[]> = (listener: (...args: Args) => void) => () => void

/** The member `updater` of the host bridge. It is missing where the program isn't updated by itself. */
export interface HostUpdater {
  check?(): Promise<{ outcome: CheckOutcome }>
  getStatus?(): Promise<UpdateStatus>
  /** Restarts into the version that is ready. While that waits for tool calls, a second call goes on without them. */
  install?(): Promise<void>
  onStatusChanged?: Subscribe<[status: UpdateStatus]>
  onUpdateAvailable?: Subscribe<[version: string]>
  onUpdateDownloaded?: Subscribe<[update: { version: string; requiresAdminInstall: boolean }]>
  onUpdateNotAvailable?: Subscribe<[]>
  onDownloadProgress?: Subscribe<[download: UpdateDownloadProgress]>
  onError?: Subscribe<[message: string, operation: UpdaterOperation]>
}
