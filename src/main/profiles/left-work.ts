import { isInstanceRunning, sendToInstance } from '#platform/single-instance.ts'
import type { QuitParticipant } from '../quit/quitting.ts'
import { buildLauncherArgs } from './launcher-command.ts'
import { profileDataFolder } from './profile-folders.ts'
import type { Profiles } from './profiles.ts'
import { readWindowList, writeWindowList, type LeftWork } from './window-list.ts'

type OwnProfile = Pick<Profiles, 'isDefaultProfile' | 'current' | 'root' | 'snapshot'>

/**
 * What works in the default profile, whose instance has no window any more and ends with the last one of the others. Null as
 * long as another profile than ours has a window: it will be asked about there.
 */
export function findLeftWork({ isDefaultProfile, current, root, snapshot }: OwnProfile): LeftWork | null {
  if (isDefaultProfile) return null
  const folder = profileDataFolder(root, null)
  const { leftWork } = readWindowList(folder)
  const isShown = (id: string) => id !== current && readWindowList(profileDataFolder(root, id)).windows.length > 0
  return leftWork && isInstanceRunning(folder) && !snapshot().running.some(isShown) ? leftWork : null
}

/** Nobody is asked twice: whoever has agreed to the end of the last window has agreed to that of the default profile. */
export function endLeftWork(profiles: OwnProfile): QuitParticipant {
  return {
    otherProfileNames: () => [],
    async beforeExit({ mode }) {
      const folder = profileDataFolder(profiles.root, null)
      if (profiles.isDefaultProfile) {
        const { leftWork, ...list } = readWindowList(folder)
        if (leftWork) writeWindowList(folder, list)
      } else if (mode === 'self' && findLeftWork(profiles)) {
        await sendToInstance(folder, buildLauncherArgs({ kind: 'quit', mode, isAgreed: true }, null))
      }
    },
  }
}
