/** How a path reads to somebody who works in the folder. */
export function shortenPath(path: string, folder: string | undefined): string {
  if (!folder || !path.startsWith(folder)) return path
  const rest = path.slice(folder.length)
  return /^[\\/]./.test(rest) ? rest.slice(1) : path
}
