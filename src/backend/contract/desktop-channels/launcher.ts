/** A task that the launcher window passes to a main window, which shows it. */
export interface LauncherHandOff {
  taskId: string
  /** The serialised launch of a task that the main window has yet to start. */
  launch?: string
}

/** The global `launcher`. The first two members serve the launcher window, the others serve main windows. */
export interface LauncherBridge {
  openTaskAndClose?(handOff: LauncherHandOff): Promise<void>
  close?(): Promise<void>
  /** Answers the waiting hand-offs. Each is answered once, to one window. */
  consumePending?(): Promise<readonly LauncherHandOff[]>
  onNavigate?(listener: () => void): () => void
}
