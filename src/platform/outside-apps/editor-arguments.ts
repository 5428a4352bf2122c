/*
 * Turns an editor id, a path and an optional position into the arguments that the `positionStyle`
 * of the editor asks for. For WSL it first settles which form of the path the editor can reach,
 * then leaves the rest to the same function.
 */
import type { EditorPosition } from '#contract/requests/host.ts'
import { editorDefinitions, type EditorId } from './editor-table.ts'
import { openFailure } from './launch.ts'
import type { WslMachine } from './machine.ts'

export const findDefinition = (id: string) => editorDefinitions.find((editor) => editor.id === id)

/** Whether the editor can reach folders of another machine by itself. */
export const opensRemoteFolders = (id: string, kind: 'ssh' | 'wsl'): boolean =>
  findDefinition(id)?.remoteKinds?.includes(kind) ?? false

export const positionSuffix = ({ line, column }: EditorPosition): string =>
  column === undefined ? `:${line}` : `:${line}:${column}`

/** What an editor is started with to show a file, or a folder. */
export function editorOpenArgs(editorId: EditorId, path: string, position?: EditorPosition): string[] {
  if (!position) return [path]
  const { line, column } = position
  switch (findDefinition(editorId)?.positionStyle) {
    case 'vscode':
      return ['-g', path + positionSuffix(position)]
    case 'zed':
      return [path + positionSuffix(position)]
    case 'jetbrains':
      // The column is left out when there is none, and the path follows the options.
      return ['--line', String(line), ...(column === undefined ? [] : ['--column', String(column)]), path]
    case 'xcode':
      return ['--line', String(line), path]
    default:
      return [path]
  }
}

/** The arguments for an editor of Windows that is started from inside WSL. */
export async function editorArgsFromWsl(
  editorId: EditorId,
  path: string,
  position: EditorPosition | undefined,
  { distro, toWindowsPath }: Pick<WslMachine, 'distro' | 'toWindowsPath'>,
): Promise<string[]> {
  const opensWsl = findDefinition(editorId)?.remoteKinds?.includes('wsl') ?? false
  // Here the path stays that of Linux, because the editor connects to the distro itself. Without
  // the name of the distro, the same editor falls back to the Windows path below.
  if (opensWsl && distro) return ['--remote', `wsl+${distro}`, ...editorOpenArgs(editorId, path, position)]
  const windowsPath = await toWindowsPath(path)
  if (windowsPath) return editorOpenArgs(editorId, windowsPath, position)
  // An editor with `wsl` among its kinds gets here only without a distro name, which is why its
  // message blames that.
  throw openFailure(
    opensWsl
      ? 'Unable to open the folder: the WSL distro could not be determined.'
      : 'Unable to open the folder: its Windows path could not be determined.',
  )
}
