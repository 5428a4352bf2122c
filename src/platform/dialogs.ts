import type { ShellWindow } from './window.ts'

export interface FileFilter {
  name: string
  /** Extensions without their dot. */
  extensions: string[]
}

export interface MessageOptions {
  type?: 'info' | 'warning' | 'error' | 'question'
  title?: string
  message: string
  detail?: string
  buttons: string[]
  defaultId?: number
  /** The answer when the person closes the dialog without choosing. */
  cancelId?: number
}

/** Messages can be shown wherever windows can; files are chosen only where the desktop has a dialog for that. */
export type ShellDialogs = Pick<Dialogs, 'message'> & { [Name in 'open' | 'save']: Dialogs[Name] | null }

/** The desktop's own dialogs. */
export interface Dialogs {
  /** Answers the chosen path, or nothing. */
  save: (
    window: ShellWindow | null,
    options: { title?: string; defaultPath?: string; filters?: FileFilter[] },
  ) => Promise<string | null>
  /** Answers the chosen paths; none when the person changed their mind. */
  open: (
    window: ShellWindow | null,
    options: { title?: string; defaultPath?: string; filters?: FileFilter[]; folders?: boolean; multiple?: boolean },
  ) => Promise<string[]>
  /** Answers the index of the chosen button. */
  message(window: ShellWindow | null, options: MessageOptions): Promise<number>
}
