/** Paths of the browsed machine, which may be written in another system's way than those of this one. */

export const separatorOf = (path: string): '/' | '\\' => (path.includes('\\') && !path.includes('/') ? '\\' : '/')

/** The folder that holds a place; nothing for a root. */
export function parentPath(path: string): string | undefined {
  const place = path.replace(/[\\/]+$/, '')
  const end = Math.max(place.lastIndexOf('/'), place.lastIndexOf('\\'))
  if (end < 0) return undefined
  const parent = place.slice(0, end)
  return parent === '' || parent.endsWith(':') ? place.slice(0, end + 1) : parent
}

export const joinPath = (folder: string, name: string): string =>
  /[\\/]$/.test(folder) ? folder + name : folder + separatorOf(folder) + name

/** Whether the text begins at a root or at the home folder. */
export const isWholePath = (path: string) => /^(?:[\\/~]|[a-z]:[\\/])/i.test(path)

/** What somebody typed, as a whole path. */
export const resolveTyped = (typed: string, folder: string): string => {
  const text = typed.trim()
  if (separatorOf(folder) === '\\' && /^[a-z]:$/i.test(text)) return `${text}\\`
  return isWholePath(text) ? text : joinPath(folder, text)
}

/** The folder that is written already, and the beginning of the name that follows it. */
export function splitTyped(typed: string): { folder: string; begun: string } {
  const end = Math.max(typed.lastIndexOf('/'), typed.lastIndexOf('\\')) + 1
  return { folder: typed.slice(0, end), begun: typed.slice(end) }
}

/** From the root to the folder itself. */
export function pathSteps(path: string): { path: string; name: string }[] {
  const steps: { path: string; name: string }[] = []
  for (let at: string | undefined = path; at !== undefined; at = parentPath(at)) {
    steps.unshift({ path: at, name: splitTyped(at.replace(/(?<=[^\\/])[\\/]+$/, '')).begun || at })
  }
  return steps
}
