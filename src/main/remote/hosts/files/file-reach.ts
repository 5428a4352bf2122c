import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { connectionKinds } from '#common/remote/connection-kinds.ts'
import type { ShellCapabilities } from '#contract/desktop-channels/host-bridge.ts'
import { toWslUncPath } from '../../../native/wsl-path.ts'

/** The kind of machine on which an editor opens folders, and its name there. */
export interface EditorAuthority {
  kind: 'ssh' | 'wsl'
  text: string
}

export interface FileReach<Editor> {
  caps: ShellCapabilities
  authority: EditorAuthority | undefined
  cfg: ConnectionConfig | undefined
  /** The path under which the programs of this computer find a file. */
  translatePath(path: string): string
  filterEditors(editors: readonly Editor[]): Editor[]
}

export interface FileReachOptions<Editor> {
  /** Undefined for a window of this computer. */
  config: ConnectionConfig | undefined
  authority: EditorAuthority | undefined
  editors: readonly Editor[]
  supports: (editor: Editor, kind: EditorAuthority['kind']) => boolean
  isWindows?: boolean
}

const unreachable = 'This connection’s files are not reachable from the local machine — open them on the remote instead'

/** What the programs of this computer can do with the files that a window shows. */
export function fileReachFor<Editor>(options: FileReachOptions<Editor>): FileReach<Editor> {
  const { config: cfg, authority, editors, supports, isWindows = process.platform === 'win32' } = options
  const own = { authority, cfg, filterEditors: (all: readonly Editor[]) => [...all] }
  if (!cfg) {
    return {
      ...own,
      caps: { editor: true, fileManager: true, terminal: true, reveal: true },
      translatePath: (path) => path,
    }
  }
  const { wslDistro } = cfg
  if (isWindows && wslDistro && connectionKinds[cfg.type].pathsReachableFromWindowsShell) {
    return {
      ...own,
      caps: { editor: true, fileManager: true, terminal: false, reveal: true },
      translatePath: (path) => toWslUncPath(wslDistro, path),
    }
  }
  const filterEditors = (all: readonly Editor[]) =>
    authority ? all.filter((editor) => supports(editor, authority.kind)) : []
  return {
    ...own,
    caps: { editor: filterEditors(editors).length > 0, fileManager: false, terminal: false, reveal: false },
    filterEditors,
    translatePath() {
      throw new Error(unreachable)
    },
  }
}
