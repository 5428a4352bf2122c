import type { FileAnalysis } from './source-analysis.ts'

/** Between the source parser and its worker. */

export interface SourceJob {
  id: number
  files: ReadonlyMap<string, string>
}

export type SourceReply = { id: number } & ({ files: Map<string, FileAnalysis> } | { error: string })
