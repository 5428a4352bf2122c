import { isFolder } from '#backend/foundation/files/is-folder.ts'
import { repoUntrusted } from '#backend/repos/errors/git-command-error.ts'
import type { PlaceTrust } from '#backend/repos/provenance/provenance.ts'

interface Trust {
  placeTrust: Pick<PlaceTrust, 'findUntrusted'>
}

/** Where a session works. Only the folder decides on trust: the ids beside it may be those of another place. */
interface Place {
  worktreePath?: string
}

// A folder that is gone passes here: the start itself says that it is missing, and how to get it back.
const findUntrusted = ({ placeTrust }: Trust, { worktreePath = '' }: Place) =>
  isFolder(worktreePath) ? placeTrust.findUntrusted(worktreePath) : undefined

/** Whether the person trusts the folder. Whose code lies there is checked when an agent is to start. */
export const isInTrustedPlace = (trust: Trust, place: Place): boolean => findUntrusted(trust, place) === undefined

/**
 * Fails in a folder that the person doesn't trust, because an agent runs what the settings there tell it to, as git
 * does. Ask each time: trust may be taken back.
 */
export function assertTrusted(trust: Trust, place: Place): void {
  const untrusted = findUntrusted(trust, place)
  if (untrusted) throw repoUntrusted(untrusted)
}

/**
 * Prepares the places that an agent is given, before it starts: fails unless their code may run, because the agent
 * reads the settings there, and completes unfinished checkouts.
 */
export async function openPlacesForAgent(
  room: {
    places: { additionalDirectories(taskId: string, worktreePath: string): string[] }
    placeTrust: Pick<PlaceTrust, 'assertMayRun'>
    finishCheckout: (path: string) => Promise<void>
  },
  { taskId, worktreePath = '' }: Place & { taskId?: string | null },
): Promise<void> {
  const further = taskId ? room.places.additionalDirectories(taskId, worktreePath) : []
  const folders = [worktreePath, ...further].filter(isFolder)
  await room.placeTrust.assertMayRun(folders)
  await Promise.all(folders.map((folder) => room.finishCheckout(folder)))
}
