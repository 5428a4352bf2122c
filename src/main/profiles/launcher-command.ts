import { parseAppUrl } from '#common/links/link-route.ts'
import { isProfileId } from '#common/settings/profile-id.ts'
import { switchesOf } from '#platform/folders.ts'
import { launcherSwitches as switches } from '../start/switches.ts'
import { quitModes, type QuitMode } from '../quit/quitting.ts'

/** What the command line of a start asks of the instance that runs already, or of the new one. */
export type LauncherCommand =
  /** `isAgreed`: the person was asked in the last window, which was that of another profile. */
  | { kind: 'quit'; mode: QuitMode; isAgreed?: true }
  /** Ends the instance without a question, as after a signal. */
  | { kind: 'end' }
  | { kind: 'open-launcher' }
  | { kind: 'focus-window'; windowId: number }
  | { kind: 'new-window' }
  | { kind: 'delete'; profileId: string; deleteFolders: boolean }
  | { kind: 'use-host-profile'; profileId: string; serverId: string }
  /** A profile of null is the default one. `routed`: this is the instance that is to follow the link. */
  | { kind: 'open'; profileId: string | null; url?: string; routed?: true }

const withFolders = 'with-folders'
const defaultProfile = 'default'
const agreed = ':agreed'

/** Arguments that `parseLauncherArgs` reads back as the command. `profileId` is the profile that is to open. */
export function buildLauncherArgs(command: LauncherCommand | null, profileId: string | null): string[] {
  switch (command?.kind) {
    case undefined:
      return []
    case 'quit':
      return [`${switches.quit}=${command.mode}${command.isAgreed ? agreed : ''}`]
    case 'end':
      return [switches.end]
    case 'open-launcher':
      return [switches.launcher]
    case 'focus-window':
      return [`${switches.focus}=${command.windowId}`]
    case 'new-window':
      return [switches.newWindow]
    case 'delete':
      return [`${switches.delete}=${command.profileId}${command.deleteFolders ? `:${withFolders}` : ''}`]
    case 'use-host-profile':
      return [`${switches.hostProfile}=${command.profileId}:${command.serverId}`]
    case 'open': {
      const { url, routed } = command
      return [
        ...(profileId !== null ? [`${switches.profile}=${profileId}`] : []),
        ...(profileId === null && !url ? [`${switches.profile}=${defaultProfile}`] : []),
        ...(url && routed ? [switches.routed] : []),
        ...(url ? [url] : []),
      ]
    }
  }
}

/** Null when the arguments ask for nothing. What is not valid is logged and passed over. */
export function parseLauncherArgs(
  args: readonly string[],
  schemes: readonly string[],
  log: (message: string, fields: Record<string, string>) => void,
): LauncherCommand | null {
  const given = switchesOf(args)
  const valueOf = (name: string) => given.find((each) => each.startsWith(`${name}=`))?.slice(name.length + 1)

  const mode = valueOf(switches.quit)
  if (mode !== undefined) {
    const isAgreed = mode.endsWith(agreed)
    const known = quitModes.find((each) => each === (isAgreed ? mode.slice(0, -agreed.length) : mode))
    if (known) return { kind: 'quit', mode: known, ...(isAgreed && { isAgreed }) }
    log('unknown quit mode ignored', { mode })
  }
  if (given.includes(switches.end)) return { kind: 'end' }
  if (given.includes(switches.launcher)) return { kind: 'open-launcher' }

  const windowId = valueOf(switches.focus)
  if (windowId !== undefined) {
    if (/^[1-9]\d{0,8}$/.test(windowId)) return { kind: 'focus-window', windowId: Number(windowId) }
    log('invalid window to focus ignored', { value: windowId })
  }
  if (given.includes(switches.newWindow)) return { kind: 'new-window' }

  const deletion = valueOf(switches.delete)
  if (deletion !== undefined) {
    const [profileId, folders, ...rest] = deletion.split(':')
    if (isProfileId(profileId) && rest.length === 0 && (folders === undefined || folders === withFolders)) {
      return { kind: 'delete', profileId, deleteFolders: folders !== undefined }
    }
    log('invalid profile delete ignored', { value: deletion })
  }

  const hostProfile = valueOf(switches.hostProfile)
  if (hostProfile !== undefined) {
    const [profileId, serverId, ...rest] = hostProfile.split(':')
    if (isProfileId(profileId) && isProfileId(serverId) && rest.length === 0) {
      return { kind: 'use-host-profile', profileId, serverId }
    }
    log('invalid host profile switch ignored', { value: hostProfile })
  }

  const id = valueOf(switches.profile)
  const profileId = isProfileId(id) ? id : null
  const isNamed = profileId !== null || id === defaultProfile
  if (id !== undefined && !isNamed) log('invalid profile id ignored', { id })
  const url = args.find((each) => parseAppUrl(each, schemes))
  if (url === undefined) return isNamed ? { kind: 'open', profileId } : null
  return { kind: 'open', profileId, url, ...(given.includes(switches.routed) && { routed: true }) }
}
