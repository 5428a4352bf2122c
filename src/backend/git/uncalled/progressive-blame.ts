import { toError } from '#common/async/cancellation.ts'
import { createEmptyBlame, type GitBlame } from './blame.ts'

export interface BlameProgress {
  blame: GitBlame
  complete: boolean
  /** The places of `lines` that gained a value. */
  newLineIndices: number[]
}

/** A blame that can be shown while git is still working on it. */
export interface ProgressiveBlame {
  readonly current: GitBlame
  readonly isComplete: boolean
  readonly completed: Promise<GitBlame>
  /** A listener that comes late is first told about the lines so far. Answers what unsubscribes. */
  onDidProgress(listener: (progress: BlameProgress) => void): () => void
}

export interface ProgressiveBlameWriter {
  update(blame: GitBlame, newLineIndices: number[]): void
  complete(blame: GitBlame): void
  fail(err: unknown): void
}

export function createProgressiveBlame(repoPath: string): {
  progressive: ProgressiveBlame
  writer: ProgressiveBlameWriter
} {
  const listeners = new Set<(progress: BlameProgress) => void>()
  const { promise: completed, resolve, reject } = Promise.withResolvers<GitBlame>()
  // Callers who only watch the progress never wait for the end.
  completed.catch(() => {})
  const progressive = {
    current: createEmptyBlame(repoPath),
    isComplete: false,
    completed,
    onDidProgress(listener: (progress: BlameProgress) => void) {
      if (progressive.isComplete) return () => {}
      listeners.add(listener)
      const filled = progressive.current.lines.flatMap((_line, index) => index)
      if (filled.length > 0) listener({ blame: progressive.current, complete: false, newLineIndices: filled })
      return () => void listeners.delete(listener)
    },
  }

  function update(blame: GitBlame, newLineIndices: number[]) {
    progressive.current = blame
    for (const listener of listeners) listener({ blame, complete: progressive.isComplete, newLineIndices })
  }

  const writer: ProgressiveBlameWriter = {
    update,
    complete(blame) {
      progressive.isComplete = true
      update(blame, [])
      listeners.clear()
      resolve(blame)
    },
    fail(err) {
      progressive.isComplete = true
      listeners.clear()
      reject(toError(err))
    },
  }
  return { progressive, writer }
}
