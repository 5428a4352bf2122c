import { percentDecode } from '#common/links/file-url.ts'

export type WindowKind =
  | 'settings'
  | 'task-detail'
  | 'changes'
  | 'settings-window'
  | 'file-window'
  | 'dashboard'
  | 'get-started'

/** What stands around a window's page. An overlay window serves one purpose, and has no top bar. */
export type FrameKind = 'main' | 'overlay' | 'launcher'

export const pathOfHash = (hash: string): string => hash.replace(/^#/, '').split(/[?#]/, 1)[0]!

export function windowKindOfHash(hash: string): WindowKind | undefined {
  const path = pathOfHash(hash)
  if (path === '/settings' || path.startsWith('/settings/')) return 'settings'
  if (path.startsWith('/task-detail/')) return 'task-detail'
  if (/^\/changes\/[^/]+$/.test(path)) return 'changes'
  if (path === '/settings-window') return 'settings-window'
  if (path === '/file-window') return 'file-window'
  if (path === '/dashboard' || path === '/agent-graph') return 'dashboard'
  return path === '/get-started' ? 'get-started' : undefined
}

/** The task whose page or changes an address shows. Nothing for one that no link of ours can have. */
export function taskIdOfHash(hash: string): string | undefined {
  const [, id] = /^\/(?:task-detail|changes)\/([^/]+)$/.exec(pathOfHash(hash)) ?? []
  return id && percentDecode(id)
}

/** `search` is that of the document, before the `#`. */
export function frameKindOf({ search, hash }: { search: string; hash: string }): FrameKind {
  if (new URLSearchParams(search).get('mode') === 'launcher') return 'launcher'
  const kind = windowKindOfHash(hash)
  return kind === 'changes' || kind === 'settings-window' || kind === 'file-window' ? 'overlay' : 'main'
}
