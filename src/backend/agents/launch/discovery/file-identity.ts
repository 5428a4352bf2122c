import { statSync } from 'node:fs'

export function isFile(path: string): boolean {
  try {
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/** A text that changes when the file is written anew or replaced; null when it cannot be read. */
export function fileIdentity(path: string): string | null {
  try {
    const { dev, ino, size, mtimeNs } = statSync(path, { bigint: true })
    return [dev, ino, size, mtimeNs].join(':')
  } catch {
    return null
  }
}
