import { createPageValue } from '#ui/foundation/page-value.ts'

/** By the real path of a file that is shown: the agent session that wrote it last; null for somebody else. */
export const fileWriters = createPageValue<ReadonlyMap<string, string | null>>(new Map())

export function noteFileWriter(path: string, sessionId: string | null): void {
  if (fileWriters.read().get(path) !== sessionId) fileWriters.set(new Map(fileWriters.read()).set(path, sessionId))
}
