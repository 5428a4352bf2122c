export interface FileSearchSource {
  id: string
  kind: 'worktree' | 'folder'
  root: string
}

export interface FileSearchRequest {
  /** Names one opening of the palette; its sources are listed once. */
  openId: string
  sources: FileSearchSource[]
  query?: string
}

export interface FileSearchEntry {
  sourceId: string
  kind: 'file' | 'folder'
  relPath: string
  absPath: string
}

export interface FileSearchAnswer {
  /** Best first. `indices` are positions in `relPath`. */
  matches: (FileSearchEntry & { score: number; indices: number[] })[]
  /** A source holds more files than were searched. */
  truncated: boolean
  /** A newer search of the same `openId` replaced this one. */
  superseded: boolean
}
