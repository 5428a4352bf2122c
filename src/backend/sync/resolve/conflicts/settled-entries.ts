import type { FileResolution } from './conflict.ts'

/** `removed`: the name before a rename that isn't decided. `mechanical`: git merged the content itself. */
export interface SettledEntry {
  kind: 'removed' | 'mechanical'
}

export function settledEntryResolution(
  path: string,
  { kind }: SettledEntry,
  keepForDecision: boolean,
): FileResolution | undefined {
  const common = { filePath: path, content: '', confidence: 1, chunks: [] }
  if (kind === 'removed') {
    const description = `Undecided rename: both sides removed ${path}; the surviving name is unresolved.`
    return { ...common, strategy: 'deleted', description }
  }
  if (keepForDecision) return undefined
  const description = 'Git settled this path itself; its working-tree content is staged unchanged.'
  return { ...common, strategy: 'mechanical', description }
}
