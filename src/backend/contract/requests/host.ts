/** What a back end and its machine can do. */
export interface HostCapabilities {
  /** The path of the themes folder. */
  folder: string
  /** Whether deleted files can be moved to the desktop's trash. */
  trash: boolean
  /** Whether there is a theme gallery. */
  gallery: boolean
  /** Whether tasks can be shared by link, and imported from one. */
  taskSharing: boolean
}

export interface InstalledEditor {
  id: string
  name: string
}

/** A position in a text. Line and column count from 1. */
export interface EditorPosition {
  line: number
  column?: number
}

export interface SystemNotification {
  id: string
  title: string
  body?: string
  subtitle?: string
  /** The notification replaces the last one with this key. */
  groupKey?: string
  /** Several windows that report the same event raise one notification. */
  eventKey?: string
  /** Whether the notification is also shown while a window has the focus. */
  force?: boolean
  silent?: boolean
}
