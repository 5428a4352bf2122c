import { watch } from 'node:fs'
import { basename } from 'node:path'
import { codeOf } from '#backend/foundation/files/error-codes.ts'

export interface PlainWatchListener {
  /** `name` is relative to the folder; without one, anything may have changed. */
  onEvent: (name: string | undefined) => void
  /** The watch is closed. Without an error, the folder itself may have gone or been replaced. */
  onLost: (err?: unknown) => void
}

/** A watch of the operating system on one folder, which keeps no process alive. Throws when it can't start. */
export function watchFolder(folder: string, { onEvent, onLost }: PlainWatchListener, recursive = false): () => void {
  const watcher = watch(folder, { persistent: false, recursive }, (type, name) => {
    // What happens to the folder itself comes under its own name; on Windows under its whole path, without end.
    if (type === 'rename' && name && (name === basename(folder) || name.startsWith('\\\\?\\'))) lose()
    else onEvent(name ? (process.platform === 'win32' ? name.replaceAll('\\', '/') : name) : undefined)
  })
  const lose = (err?: unknown) => {
    watcher.close()
    onLost(err)
  }
  watcher.on('error', lose)
  return () => watcher.close()
}

/** `transient`: a limit was reached or the folder is busy, and another try may work. */
export function classifyWatchError(err: unknown): 'missing' | 'transient' | 'other' {
  const code = codeOf(err) ?? ''
  if (code === 'ENOENT' || code === 'ENOTDIR') return 'missing'
  return ['EAGAIN', 'EBUSY', 'EIO', 'EMFILE', 'ENFILE', 'ENOMEM', 'ENOSPC', 'EPERM'].includes(code)
    ? 'transient'
    : 'other'
}
