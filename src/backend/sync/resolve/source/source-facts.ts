import type { Node } from '@vscode/tree-sitter-wasm'
import type { FileAnalysis } from './source-analysis.ts'

export interface ImportedName {
  /** What it is called in the file that imports it. */
  local: string
  line: number
  /** The module as the file names it. */
  from: string
  /** What it is called there; `*` for the module itself. */
  name: string
}

/** What one file says, before it is held against the others. */
export interface SourceFacts extends Pick<FileAnalysis, 'definitions' | 'bindings'> {
  imports: ImportedName[]
  /** What other files may import. */
  exported: Set<string>
  /** The source offers more than its text tells. */
  exportsMore: boolean
  /** Each name with the first line that uses it. A member of an imported module is `module.member`. */
  uses: Map<string, number>
}

export const createFacts = (): SourceFacts => ({
  definitions: [],
  bindings: [],
  imports: [],
  exported: new Set(),
  exportsMore: false,
  uses: new Map(),
})

export const lineOf = (node: Node): number => node.startPosition.row + 1

/** Visits a tree from the top, without recursion: an expression can be nested thousands of times. */
export function walk(root: Node, visit: (node: Node) => readonly (Node | null)[]): void {
  const waiting: (Node | null)[] = [root]
  for (let node = waiting.pop(); node !== undefined; node = waiting.pop())
    if (node) waiting.push(...visit(node).toReversed())
}
