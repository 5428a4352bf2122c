/**
 * What a desktop window offers its page beside the back end, as the global `__native`. Each part may be missing: a
 * machine lacks what it needs, or the page is newer than the application that shows it.
 */
export interface HostBridge {
  /** `remote`: the window shows another machine's page. */
  bindingKind?: 'local' | 'remote'
  dialog?: HostDialogs
  themes?: object
  /** What belongs to this device, whichever machine's back end the window shows. Values are JSON text. */
  preferences?: {
    getAll(): Promise<readonly { key: string; value: string }[]>
    set(key: string, value: string): Promise<void>
  }
}

export interface HostDialogs {
  /** Each answers the chosen path, or nothing when the person changed their mind. Missing without desktop dialogs. */
  showOpenDirectory?(defaultPath?: string): Promise<string | undefined>
  showOpenFile?(defaultPath?: string): Promise<string | undefined>
  /** Where a dropped or chosen file lies; nothing for a file that the page made itself. */
  pathForFile?(file: File): Promise<string | undefined>
}
