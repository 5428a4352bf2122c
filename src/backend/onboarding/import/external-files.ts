import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { parseJson } from '#common/json/read.ts'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'

export interface JsonFile {
  name: string
  path: string
  /** The parsed content; undefined when it is no JSON. */
  value: unknown
}

/** Undefined for a file that is missing, blank or can't be read. */
export function readJsonFile(path: string): Omit<JsonFile, 'name'> | undefined {
  try {
    const text = readOutsideTextSync(path)
    return text.trim() === '' ? undefined : { path, value: parseJson(text) }
  } catch {
    return undefined
  }
}

/** The JSON files directly in the folder, by name. None when it can't be read. */
export const readJsonFiles = (folder: string): JsonFile[] =>
  listEntries(folder, 'files')
    .filter((name) => name.endsWith('.json'))
    .flatMap((name) => {
      const file = readJsonFile(join(folder, name))
      return file ? [{ name, ...file }] : []
    })

export function listEntries(folder: string, kind: 'files' | 'folders'): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter((entry) => (kind === 'files' ? !entry.isDirectory() : entry.isDirectory()))
      .map(({ name }) => name)
      .toSorted()
  } catch {
    return []
  }
}
