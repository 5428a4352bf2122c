import { createHash } from 'node:crypto'
import { isRecord } from '#common/json/read.ts'
import { requireEntryPath } from './entry-path.ts'

export interface RuntimeEntry {
  /** The path below the runtime's folder, with slashes. */
  path: string
  /** Permission bits as octal digits, such as `755`. */
  mode: string
  /** The SHA-256 of the file in lowercase hexadecimal digits. */
  sha256: string
  /** What the file is for. `node`: the program that runs the runtime's scripts. */
  kind: string
}

/** Lists every file that an Orbiter needs to run, whatever becomes of the application that started it. */
export interface RuntimeManifest {
  /** What the runtime is for: an agent, shells, or running scripts. */
  adapter: string
  entries: RuntimeEntry[]
  /** Whether the runtime is to be removed. */
  condemned?: boolean
}

export const isSha256 = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)

export function parseManifest(value: unknown): RuntimeManifest {
  if (!isRecord(value)) throw new TypeError('runtime manifest must be an object')
  const { adapter, entries, condemned } = value
  if (typeof adapter !== 'string' || adapter === '') throw new TypeError('adapter must be a non-empty text')
  if (!Array.isArray(entries) || entries.length === 0) throw new TypeError('entries must be a non-empty array')
  if (condemned !== undefined && typeof condemned !== 'boolean') throw new TypeError('condemned must be a boolean')
  const parsed = entries.map(parseEntry)
  requireDistinctPaths(parsed)
  return { adapter, entries: parsed, ...(condemned && { condemned }) }
}

function parseEntry(value: unknown, position: number): RuntimeEntry {
  const at = `entries[${position}]`
  if (!isRecord(value)) throw new TypeError(`${at} must be an object`)
  const { mode, sha256, kind } = value
  const path = requireEntryPath(value.path, position)
  if (typeof mode !== 'string' || !/^[0-7]{3}$/.test(mode)) throw new TypeError(`${at}.mode must be octal digits`)
  if (!isSha256(sha256)) throw new TypeError(`${at}.sha256 must be a lowercase SHA-256 digest`)
  if (typeof kind !== 'string' || kind === '') throw new TypeError(`${at}.kind must be a non-empty text`)
  return { path, mode, sha256, kind }
}

/**
 * Fails when two paths differ only in their case, because some file systems take `Readme` and `README` for one file.
 */
function requireDistinctPaths(entries: RuntimeEntry[]): void {
  const folders = new Set(foldersOf(entries).map((folder) => folder.toLowerCase()))
  const files = new Set<string>()
  for (const [position, { path }] of entries.entries()) {
    const name = path.toLowerCase()
    if (files.has(name) || folders.has(name)) throw new Error(`entries[${position}].path collides with another entry`)
    files.add(name)
  }
}

/** All folders that contain entries, below the runtime's own folder. */
export function foldersOf(entries: readonly RuntimeEntry[]): string[] {
  const folders = entries.flatMap(({ path }) => {
    const segments = path.split('/').slice(0, -1)
    return segments.map((_, index) => segments.slice(0, index + 1).join('/'))
  })
  return [...new Set(folders)]
}

/**
 * The manifest as a text that is the same for equal runtimes. Their names are made from it, so its form must never
 * change.
 */
export function canonicalManifest({ adapter, entries, condemned }: RuntimeManifest): string {
  const sorted = entries
    .map(({ path, mode, sha256, kind }) => ({ path, mode, sha256, kind }))
    .toSorted((a, b) => (a.path < b.path ? -1 : 1))
  return JSON.stringify({ adapter, entries: sorted, ...(condemned && { condemned }) })
}

/** The runtime's name. Condemning the runtime doesn't change it. */
export function digestOfManifest(manifest: RuntimeManifest): string {
  return createHash('sha256')
    .update(canonicalManifest({ ...manifest, condemned: false }))
    .digest('hex')
}

export const findEntry = ({ entries }: RuntimeManifest, path: string) => entries.find((entry) => entry.path === path)
