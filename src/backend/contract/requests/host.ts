/** What a back end and its machine can do. */
export interface HostCapabilities {
  /** The themes folder. */
  folder: string
  /** Files that go can be moved to the desktop's trash. */
  trash: boolean
  /** There is a theme gallery. */
  gallery: boolean
  /** Tasks can be shared by link, and imported from one. */
  taskSharing: boolean
}

export interface InstalledEditor {
  id: string
  name: string
}

/** Both count from 1. */
export interface EditorPosition {
  line: number
  column?: number
}

export interface SystemNotification {
  id: string
  title: string
  body?: string
  subtitle?: string
  /** It takes the place of the last one with this key. */
  groupKey?: string
  /** Several windows that report the same event raise one notification. */
  eventKey?: string
  /** Also while a window has the focus. */
  force?: boolean
  silent?: boolean
}
