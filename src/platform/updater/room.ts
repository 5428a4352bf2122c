import { statSync } from 'node:fs'
import { statfs } from 'node:fs/promises'

/** Says where room is missing, and how much. */
export class NoRoomError extends Error {
  constructor(missing: number, folder: string) {
    super(`The update needs ${Math.ceil(missing / 1e6)} MB more of free space in ${folder}.`)
  }
}

/** How many bytes are left to agents at work. */
const reserve = 100e6

/** Throws unless each folder can take its bytes. Folders on one disk share its room. */
export async function requireRoom(needs: readonly { folder: string; bytes: number }[]): Promise<void> {
  for (const disk of Map.groupBy(needs, ({ folder }) => statSync(folder).dev).values()) {
    const { folder } = disk.toSorted((one, other) => other.bytes - one.bytes)[0]!
    const { bavail, bsize } = await statfs(folder)
    const missing = disk.reduce((sum, { bytes }) => sum + bytes, reserve) - bavail * bsize
    if (missing > 0) throw new NoRoomError(missing, folder)
  }
}
