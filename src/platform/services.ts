import type { InstanceClaim, SecondStart } from './single-instance.ts'
import type { PreventableEvent } from './window.ts'

export interface App {
  readonly version: string
  /** The version of what shows the pages; empty where nothing does. */
  readonly runtimeVersion: string
  readonly exePath: string
  path(kind: 'appData' | 'userData' | 'downloads'): string
  /** The value of `--NAME=VALUE` or `--NAME VALUE` on this program's command line; '' when it is absent. */
  switchValue(name: string): string
  /** Hands a switch to the browser. Only before `start()`. */
  appendSwitch(name: string, value?: string): void
  /**
   * Claims the user-data folder. Where another instance runs, that has taken over the command line and working
   * directory, and this process should end.
   */
  claimInstance(onSecondStart: SecondStart): Promise<InstanceClaim>
  /** Starts the program once more when this one has ended. */
  relaunch(command?: { path?: string; args?: string[] }): void
  /** Asks the before-quit listeners and every window, then ends the program unless one of them objects. */
  quit(): void
  /** Ends the program without asking. */
  exit(code?: number): Promise<never>
  /** What has to be done before the program ends, while its windows go. */
  onExit(end: () => Promise<unknown>): void
  onBeforeQuit(listener: (event: PreventableEvent) => void): () => void
  /** A text on the program's icon, '' for none. Answers whether the desktop shows it. */
  setBadge(text: string): boolean
  setLauncherCount(count: number): boolean
}

/** Keeps texts that only this person on this machine can read back. */
export interface Secrets {
  /** Whether the operating system's keyring guards the key; otherwise a private file does. */
  available(): boolean
  encrypt(text: string): Buffer
  /** Fails with a `LockedKeyError` while the keyring is locked, and with a `LostKeyError` when the key is gone. */
  decrypt(sealed: Buffer): string
  /**
   * Looks whether a keyring that was locked can be read by now. Only with `mayAsk` does it let the keyring put its own
   * question to the person.
   */
  unlock(options: { mayAsk: boolean }): Promise<boolean>
}

export interface Opener {
  /** Hands an address to the program that the desktop has for it. The caller decides which addresses may go there. */
  external(url: string): Promise<void>
  /** Opens a file or folder; answers '' or why that failed. */
  path(path: string): Promise<string>
  /**
   * Moves files and folders to the desktop's trash, in order and up to the first that it refuses. `origins` are the places
   * that they are to come back to, where those are others.
   */
  trash(paths: readonly string[], origins?: readonly string[]): Promise<TrashOutcome>
}

export interface TrashOutcome {
  moved: number
  /** Why the next one was refused. */
  failure?: string
}

export interface Clipboard {
  /** The clipboard's image as PNG; null when it holds none. */
  imagePng(): Promise<Uint8Array | null>
  formats(): Promise<string[]>
  buffer(format: string): Promise<Uint8Array | null>
}

/** `restricted`: whoever manages the computer has decided it. */
export type MicrophoneStatus = 'not-determined' | 'denied' | 'restricted' | 'granted'

/** What the operating system lets programs hear. */
export interface Microphone {
  /** Null where only the browser can tell. */
  status: (() => Promise<MicrophoneStatus>) | null
  openSettings: () => Promise<void>
}

export interface GpuStatus {
  vulkan: string
  gpu_compositing: string
}

export interface Gpu {
  status(): Promise<GpuStatus>
  /** Hears once that the status is known, and again after every restart of the GPU process. */
  onInfo(listener: () => void): () => void
  processes(): Promise<{ pid: number; type: string }[]>
}
