import { homedir } from 'node:os'
import { basename } from 'node:path/posix'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { isRecord, textOf } from '#common/json/read.ts'
import { isPositiveInteger } from '#common/json/checks.ts'
import type { EditorPosition, InstalledEditor } from '#contract/requests/host.ts'
import type { OutsideApps } from '#platform/outside-apps/outside-apps.ts'
import { opensRemoteFolders } from '#platform/outside-apps/editor-arguments.ts'
import type { Page } from '#platform/page.ts'
import type { NativeChannels } from '../../../native/channels.ts'
import {
  editorHostsFile,
  ensureEditorSshInclude,
  findEditorSshAlias,
  managedAliasOf,
  renderEditorSshBlock,
  replaceEditorSshBlock,
} from './editor-ssh-config.ts'
import { fileReachFor, type EditorAuthority } from './file-reach.ts'

export interface LocalShellPorts {
  apps: OutsideApps
  dataDir: string
  home?: string
  /** The connection to the machine that the page's window shows; undefined for this computer. */
  configOf: (page: Page) => ConnectionConfig | undefined
}

/** What the programs of this computer do with the files of a window's machine. */
export function createLocalShellChannels(ports: LocalShellPorts): NativeChannels {
  const { apps, dataDir, home = homedir(), configOf } = ports

  const reachOf = async (page: Page) => {
    const config = configOf(page)
    const editors = await apps.getInstalledEditors()
    const supports = ({ id }: InstalledEditor, kind: EditorAuthority['kind']) => opensRemoteFolders(id, kind)
    return { editors, reach: fileReachFor({ config, authority: config && authorityOf(config), editors, supports }) }
  }

  /** Answers the name by which the editor knows the host. One that it lacks is given to it first. */
  async function prepareAuthority(config: ConnectionConfig, { kind, text }: EditorAuthority): Promise<string> {
    if (kind === 'wsl') return text
    const alias = await findEditorSshAlias(home, config)
    if (alias) return `ssh-remote+${alias}`
    const file = editorHostsFile(dataDir)
    await replaceEditorSshBlock(file, config.id, renderEditorSshBlock(config))
    await ensureEditorSshInclude(home, file)
    return text
  }

  return {
    'native:shell:capabilities': async (page) => (await reachOf(page)).reach.caps,
    'native:shell:installed-editors': async (page) => {
      const { editors, reach } = await reachOf(page)
      return reach.filterEditors(editors).map(({ id, name }) => ({ id, name }))
    },
    'native:shell:open-in-editor': async (page, editorId, path, position) => {
      const { reach } = await reachOf(page)
      const { cfg, authority } = reach
      const [id, file, place] = [requireText(editorId), requirePath(path), readPosition(position)]
      if (cfg && authority && opensRemoteFolders(id, authority.kind)) {
        const shown = place ? file : asFolder(file)
        return apps.openInEditorRemote(id, await prepareAuthority(cfg, authority), shown, place)
      }
      return apps.openInEditor(id, reach.translatePath(file), place)
    },
    'native:shell:open-in-terminal': async (page, path) =>
      apps.openInTerminal((await reachOf(page)).reach.translatePath(requirePath(path))),
    'native:shell:reveal': async (page, path) =>
      apps.revealInFileManager((await reachOf(page)).reach.translatePath(requirePath(path))),
  }
}

function authorityOf(config: ConnectionConfig): EditorAuthority | undefined {
  if (config.type === 'wsl' && config.wslDistro) return { kind: 'wsl', text: `wsl+${config.wslDistro}` }
  if (config.type === 'ssh' && config.sshHost) return { kind: 'ssh', text: `ssh-remote+${managedAliasOf(config)}` }
  return undefined
}

/**
 * A folder's path with a closing slash where its name has a dot: editors can't look on the host, and take that for the
 * name of a file.
 */
const asFolder = (path: string) => (basename(path).includes('.') && !path.endsWith('/') ? `${path}/` : path)

function requireText(value: unknown): string {
  const text = textOf(value)
  if (!text) throw new Error('The editor is missing.')
  return text
}

/** An absolute path. Nothing else may pass, as it stands behind options on a command line. */
function requirePath(value: unknown): string {
  const path = textOf(value)
  if (!path || !/^(?:\/|[a-z]:[/\\]|\\\\)/i.test(path)) throw new Error('Only whole paths can be opened.')
  return path
}

function readPosition(value: unknown): EditorPosition | undefined {
  if (!isRecord(value) || !isPositiveInteger(value.line)) return undefined
  return { line: value.line, ...(isPositiveInteger(value.column) && { column: value.column }) }
}
