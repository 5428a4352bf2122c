export interface BreadcrumbSegment {
  label: string
  /** The folder's path. */
  folder: string
}

/** A drive, or a share of the network with its machine. */
const rootPrefix = /^(?:[a-z]:[\\/]|[\\/]{2}[^\\/]+[\\/]+[^\\/]+[\\/]?)/i

const normalize = (folder: string) => folder.replaceAll('\\', '/').replace(/(?<=.)\/+$/, '')

/** The folders of a file, outermost first. Those up to the person's own folder are one. */
export function breadcrumbOf(path: string, home?: string): readonly BreadcrumbSegment[] {
  const separator = path.includes('/') && !/^[a-z]:\\/i.test(path) ? '/' : path.includes('\\') ? '\\' : '/'
  const prefix = rootPrefix.exec(path)?.[0]
  const parts = path
    .slice(prefix?.length ?? 0)
    .split(/[\\/]/)
    .slice(0, -1)
  const segments: BreadcrumbSegment[] = []
  if (prefix !== undefined) {
    const folder = prefix.replaceAll(/[\\/]/g, separator)
    segments.push({ label: folder, folder })
  } else {
    const first = parts.shift()
    if (first === undefined) return []
    segments.push(first === '' ? { label: separator, folder: separator } : { label: first, folder: first + separator })
  }
  for (const label of parts.filter(Boolean)) {
    const outer = segments.at(-1)!.folder
    segments.push({ label, folder: outer.endsWith(separator) ? outer + label : outer + separator + label })
  }
  const own = home === undefined ? -1 : segments.findIndex(({ folder }) => normalize(folder) === normalize(home))
  return own < 0 ? segments : [{ label: '~', folder: home! }, ...segments.slice(own + 1)]
}
