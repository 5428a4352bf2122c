/** The one that a path of the browsed machine is written with. */
export const separatorOf = (path: string): '/' | '\\' => (path.includes('\\') && !path.includes('/') ? '\\' : '/')

/** The folder that holds a place; nothing for a root. */
export function parentPath(path: string): string | undefined {
  const place = path.replace(/[\\/]+$/, '')
  const end = Math.max(place.lastIndexOf('/'), place.lastIndexOf('\\'))
  if (end < 0) return undefined
  const parent = place.slice(0, end)
  return parent === '' || parent.endsWith(':') ? place.slice(0, end + 1) : parent
}
