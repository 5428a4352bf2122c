import { statSync } from 'node:fs'
import { dirname } from 'node:path'
import { listOwnFiles } from './own-files.ts'

let known: { files: readonly string[]; disks: ReadonlySet<number> } | undefined

/**
 * Whether our databases lie on the disk with this device number. They are read in place anyway, so it costs nothing more to
 * wait for that one. Any other may be a network drive that stops answering, and with it the whole back end.
 */
export function isOwnDisk(device: number | bigint): boolean {
  const files = listOwnFiles()
  if (known?.files !== files) {
    const folders = new Set(files.map((file) => dirname(file)))
    const disks = Array.from(folders, (folder) => statSync(folder, { throwIfNoEntry: false })?.dev)
    known = { files, disks: new Set(disks.filter((disk) => disk !== undefined)) }
  }
  return known.disks.has(Number(device))
}
