import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { finiteNumberOf, isRecord, parseJson, recordOf, recordsOf, textOf } from '#common/json/read.ts'
import { replacePrivateFileSync } from '#backend/foundation/files/replace-file.ts'
import type { ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'
import { profileDataFolder, windowListFolder } from './profile-folders.ts'

/** What a quit would disturb. */
export interface LeftWork {
  sessions: number
  terminals: number
  /** Otherwise the agents of these sessions run on. */
  endsSessions: boolean
}

/** The windows of an instance, for those of the other profiles. */
export interface WindowList {
  windows: readonly { id: number; label: string }[]
  lastFocused: number | null
  /** When the person was last in one of the windows; 0 for never. */
  focusedAt: number
  /** What still works in an instance without a window, which ends with the last one of the other profiles. */
  leftWork?: LeftWork
}

const fileOf = (dataFolder: string) => join(windowListFolder(dataFolder), 'windows.json')

export function readWindowList(dataFolder: string): WindowList {
  let text = ''
  try {
    text = readFileSync(fileOf(dataFolder), 'utf8')
  } catch {
    // It has no instance, or one that is only starting.
  }
  const { windows, lastFocused, focusedAt, leftWork } = recordOf(parseJson(text)) ?? {}
  const { sessions, terminals, endsSessions } = recordOf(leftWork) ?? {}
  return {
    windows: recordsOf(windows).flatMap(({ id, label }) => {
      const [windowId, title] = [finiteNumberOf(id), textOf(label)]
      return windowId === undefined || title === undefined ? [] : [{ id: windowId, label: title }]
    }),
    lastFocused: finiteNumberOf(lastFocused) ?? null,
    focusedAt: finiteNumberOf(focusedAt) ?? 0,
    ...(isRecord(leftWork) && {
      leftWork: {
        sessions: finiteNumberOf(sessions) ?? 0,
        terminals: finiteNumberOf(terminals) ?? 0,
        endsSessions: endsSessions === true,
      },
    }),
  }
}

/** Fails once the data folder is gone, and never brings it back. */
export function writeWindowList(dataFolder: string, list: WindowList): void {
  if (existsSync(dataFolder)) mkdirSync(windowListFolder(dataFolder), { recursive: true, mode: 0o700 })
  replacePrivateFileSync(fileOf(dataFolder), JSON.stringify(list))
}

export const isWindowListWritten = (dataFolder: string): boolean => existsSync(fileOf(dataFolder))

export const removeWindowList = (dataFolder: string): void => rmSync(fileOf(dataFolder), { force: true })

/** A profile of the tray's menu. The default one, whose id is null, has its windows in the menu itself. */
export interface TrayProfile {
  id: string | null
  name: string
  running: boolean
  windows?: readonly { id: number; label: string; focused: boolean; focus: () => void }[]
}

export interface TrayProfilesOptions {
  state: ProfilesSnapshot
  running: ReadonlySet<string>
  root: string
  /** Null for the default one. */
  lastFocusedProfile: string | null
  focusWindow: (profileId: string, windowId: number) => void
  defaultName: () => string
}

export function listProfilesForTray(options: TrayProfilesOptions): TrayProfile[] {
  const { state, running, root, lastFocusedProfile, focusWindow, defaultName } = options
  return [
    { id: null, name: state.defaultProfile.name ?? defaultName(), running: true },
    ...state.entries.map(({ id, name }) => {
      if (!running.has(id)) return { id, name, running: false, windows: [] }
      const { windows, lastFocused } = readWindowList(profileDataFolder(root, id))
      return {
        id,
        name,
        running: true,
        windows: windows.map((window) => ({
          ...window,
          focused: id === lastFocusedProfile && window.id === lastFocused,
          focus: () => focusWindow(id, window.id),
        })),
      }
    }),
  ]
}
