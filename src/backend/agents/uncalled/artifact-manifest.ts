import { isRecord, textOf } from '#common/json/read.ts'

/** One file of a published page, as the page's manifest names it. */
export interface ArtifactManifestEntry {
  /** The path under which the file is published. */
  published: string
  /** The path from which the file was copied. */
  source: string | null
  root?: string
  contentType?: string
}

/** Reads a manifest; a value that is none gives an empty list. Files whose paths lead out of the page are left out. */
export function readArtifactManifest(manifest: unknown): ArtifactManifestEntry[] {
  if (!isRecord(manifest)) return []
  const root = textOf(manifest.root)
  return listFiles(manifest.files).flatMap(([path, value]) => {
    const published = normalizePublishedPath(path)
    if (!published) return []
    const source = textOf(value) ?? (isRecord(value) ? textOf(value.from) : undefined)
    const contentType = isRecord(value) ? textOf(value.contentType) : undefined
    return { published, source: source || null, ...(root && { root }), ...(contentType && { contentType }) }
  })
}

function listFiles(files: unknown): [string, unknown][] {
  if (!Array.isArray(files)) return isRecord(files) ? Object.entries(files) : []
  return files.flatMap((file: unknown): [string, unknown][] => {
    if (typeof file === 'string') return [[file, file]]
    const path = isRecord(file) ? textOf(file.path) : undefined
    return path && isRecord(file) ? [[path, { ...file, from: path }]] : []
  })
}

function normalizePublishedPath(path: string): string | undefined {
  const segments = path
    .replaceAll('\\', '/')
    .split('/')
    .filter((segment) => segment !== '' && segment !== '.')
  const isValid = segments.length > 0 && !segments.includes('..') && !path.includes('\0')
  return isValid ? segments.join('/') : undefined
}
