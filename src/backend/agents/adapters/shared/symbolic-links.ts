import { lstatSync, readlinkSync, realpathSync } from 'node:fs'
import { dirname, resolve } from 'node:path'

const maxHops = 40

/** What the path leads to, even if that doesn't exist yet; a path that is no link is answered as it is. */
export function resolveSymbolicLinks(path: string): string {
  if (!isLink(path)) return path
  try {
    return realpathSync(path)
  } catch {
    return followLinks(path)
  }
}

function followLinks(path: string): string {
  let at = path
  for (let hop = 0; hop < maxHops; hop++) {
    at = resolve(dirname(at), readlinkSync(at))
    if (!isLink(at)) return at
  }
  throw Object.assign(new Error(`ELOOP: too many symbolic links encountered, '${path}'`), { code: 'ELOOP' })
}

function isLink(path: string): boolean {
  try {
    return lstatSync(path).isSymbolicLink()
  } catch {
    return false
  }
}
