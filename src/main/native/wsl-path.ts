/** Where Windows programs find a file that lies inside a Linux distribution on the same computer. */
export function toWslUncPath(distro: string, path: string): string {
  if (!distro) throw new Error('toWslUncPath: distro is required')
  if (!path.startsWith('/')) throw new Error(`toWslUncPath: expected an absolute POSIX path, got "${path}"`)
  if (path.split('/').some((segment) => segment === '..' || segment.includes('\\')))
    throw new Error('toWslUncPath: refusing path with traversal or backslash segments')
  return `\\\\wsl$\\${distro}${path.replaceAll('/', '\\')}`
}
