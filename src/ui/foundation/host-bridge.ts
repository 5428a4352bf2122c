/**
 * What a desktop window offers its page beside the back end. Each part may be missing: the page can be newer than the
 * application that shows it.
 */
export interface HostBridge {
  /** `remote`: the window shows another machine's page. */
  bindingKind?: 'local' | 'remote'
  themes?: object
  /** What belongs to this device, whichever machine's back end the window shows. Values are JSON text. */
  preferences?: {
    getAll(): Promise<readonly { key: string; value: string }[]>
    set(key: string, value: string): Promise<void>
  }
}

/** Nothing in a plain browser. */
export const getHostBridge = (): HostBridge | undefined => (globalThis as { __native?: HostBridge }).__native
