import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

/** Everything that happened to the processes of one agent folder, in order. */
export interface LogEntry {
  pid: number
  at: number
  kind: 'start' | 'line' | 'signal' | 'child' | 'hook-failed'
  /** The line as it was received, the signal, the child's pid. */
  text: string
}

export type Log = (kind: LogEntry['kind'], text: string) => void

const fileIn = (folder: string) => join(folder, 'log.jsonl')

export function openLog(folder: string): Log {
  mkdirSync(folder, { recursive: true })
  return (kind, text) => {
    const entry: LogEntry = { pid: process.pid, at: Date.now(), kind, text }
    // Written before anything is done about it: a program that is killed has still shown what reached it.
    appendFileSync(fileIn(folder), `${JSON.stringify(entry)}\n`, { mode: 0o600 })
  }
}

export function readLog(folder: string): LogEntry[] {
  return readJsonLines(fileIn(folder)) as LogEntry[]
}

/** A missing file has no lines; nor does a line count whose writer was killed in the middle of it. */
export function readJsonLines(file: string): unknown[] {
  if (!existsSync(file)) return []
  const lines = readFileSync(file, 'utf8').split('\n')
  return lines.slice(0, -1).map((line) => JSON.parse(line) as unknown)
}
