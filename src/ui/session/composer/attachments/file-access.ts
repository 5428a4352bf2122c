import { useMemo } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/**
 * Which of this computer's files the back end can read. `wsl`: it runs in the Windows Subsystem for Linux, and sees
 * them under other paths.
 */
export type FileAccessKind = 'local' | 'wsl' | 'none'

/** Tells which files of the desktop the back end can read in place, without an upload. */
export interface FileAccess {
  pathForFile(file: File): Promise<string | undefined>
  resolveDesktopPath(path: string): Promise<string | undefined>
  /** The clipboard is asked for files' paths rather than their bytes. */
  readonly clipboardPaths: boolean
}

type ResolvePath = (path: string) => Promise<string | undefined>

export function createFileAccess(
  kind: FileAccessKind,
  nativePathOf: (file: File) => Promise<string | undefined>,
  resolveInBackEnd: ResolvePath,
): FileAccess {
  const resolvers: Record<FileAccessKind, ResolvePath> = {
    local: (path) => Promise.resolve(path),
    wsl: (path) => resolveInBackEnd(path).catch(() => undefined),
    none: () => Promise.resolve(undefined),
  }
  const resolveDesktopPath = resolvers[kind]
  return {
    async pathForFile(file) {
      const path = kind === 'none' ? undefined : await nativePathOf(file).catch(() => undefined)
      return path !== undefined && isAbsolutePath(path) ? resolveDesktopPath(path) : undefined
    },
    resolveDesktopPath,
    clipboardPaths: kind === 'wsl',
  }
}

const isAbsolutePath = (path: string) => /^(?:\/|[a-z]:[\\/]|\\\\[^\\])/i.test(path) && !path.includes('\0')

const findNativePath = async (file: File) => getHostBridge()?.dialog?.pathForFile?.(file)

export function useFileAccess(): FileAccess {
  const { app } = useBackendClient()
  const bridge = getHostBridge()
  const bindingKind = bridge?.bindingKind
  const remoteKind = bindingKind === 'remote' && bridge?.remote?.connection?.type === 'wsl' ? 'wsl' : 'none'
  const kind = bindingKind === 'local' ? 'local' : remoteKind
  return useMemo(
    () =>
      createFileAccess(kind, findNativePath, async (path) => {
        const resolved = await app.resolveDesktopPath(path)
        return typeof resolved === 'string' ? resolved : undefined
      }),
    [app, kind],
  )
}
