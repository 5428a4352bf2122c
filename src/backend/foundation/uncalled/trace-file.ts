import { readFile, rm } from 'node:fs/promises'

export interface TraceEvent {
  name: string
  /** Milliseconds after the base time. */
  atMs: number
  fields: Record<string, unknown>
}

/** Reads the timing records that a program left in a file, once: the file is removed. */
export async function readTraceFile(path: string, baseMs: number): Promise<TraceEvent[]> {
  const text = await readFile(path, 'utf8').catch(() => '')
  await rm(path, { force: true }).catch(() => {})
  return text.split('\n').flatMap((line) => parseTraceLine(line, baseMs) ?? [])
}

function parseTraceLine(line: string, baseMs: number): TraceEvent | null {
  let record: unknown
  try {
    record = JSON.parse(line)
  } catch {
    return null
  }
  if (typeof record !== 'object' || record === null) return null
  const { e, t, cmd, ...fields } = record as Record<string, unknown>
  if (typeof e !== 'string' || typeof t !== 'number') return null
  return { name: `trace.${e}${typeof cmd === 'string' ? `:${cmd}` : ''}`, atMs: Math.round(t - baseMs), fields }
}
