export interface FileWatchSignatures {
  /**
   * The absolute paths that a view shows; each change of one is announced as `file-changed`, under its real path. The
   * page sets its lease again before `leaseMs` are over, and ends it with no paths.
   */
  'app.setFileWatch': (leaseId: string, paths: string[], previewPaths?: string[]) => { leaseMs: number }
}
