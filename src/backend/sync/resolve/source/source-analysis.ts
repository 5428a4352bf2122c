/** What can be told of a file from its text, in a language whose rules are known. */
export interface FileAnalysis {
  /** What the file defines at its top, and the methods of its classes. Lines count from 1. */
  definitions: { name: string; line: number; kind?: string }[]
  /** Further names that mean something in the file, such as parameters. */
  bindings: { name: string; line: number }[]
  references: SourceReference[]
  syntaxErrors: { line: number; message: string }[]
  /** Nothing is known of the language, or only its grammar. */
  unsupported?: 'language' | 'references'
}

export interface SourceReference {
  name: string
  line: number
  resolved: boolean
  /** Where the name comes from, when that is another file. */
  target?: { file: string }
}

export type AnalyzedFiles = ReadonlyMap<string, FileAnalysis>

export interface SourceParser {
  /** Files that import each other are understood together. */
  analyze(files: ReadonlyMap<string, string>, signal: AbortSignal | undefined): Promise<AnalyzedFiles>
}

export const emptyAnalysis = (unsupported?: FileAnalysis['unsupported']): FileAnalysis => ({
  definitions: [],
  bindings: [],
  references: [],
  syntaxErrors: [],
  ...(unsupported && { unsupported }),
})
