export interface FileWatchSignatures {
  /**
   * Sets the absolute paths that a view shows. Each change of one is announced as `file-changed`, under its real path.
   * The page calls this again before `leaseMs` are over, and ends the lease by passing no paths.
   */
  'app.setFileWatch': (leaseId: string, paths: string[], previewPaths?: string[]) => { leaseMs: number }
}
