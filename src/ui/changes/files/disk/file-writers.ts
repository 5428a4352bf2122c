import { createPageValue } from '#ui/foundation/page-value.ts'

/** The agent session that has written each shown file last, by the file's real path; null for somebody else. */
export const fileWriters = createPageValue<ReadonlyMap<string, string | null>>(new Map())

export function noteFileWriter(path: string, sessionId: string | null): void {
  if (fileWriters.read().get(path) !== sessionId) fileWriters.set(new Map(fileWriters.read()).set(path, sessionId))
}
