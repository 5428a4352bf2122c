import type { DeepLinkIntent } from '#common/links/deep-link.ts'
import { linkMachineOf, parseEntityLink } from '#common/links/entity-link.ts'
import { pageLog } from '../diagnostics/page-log.ts'
import { getHostBridge } from '../host-bridge.ts'
import { createPageValue } from '../page-value.ts'
import { classifyAppUrl } from './app-url.ts'

export interface PendingLink {
  url: string
  intent: DeepLinkIntent
}

/** Links that wait until the window is ready to follow them, as behind the sign-in screen. */
export const pendingLinks = createPageValue<readonly PendingLink[]>([])

export const pendingShareImport = createPageValue<{ id: number; initialUrl: string | undefined } | undefined>(undefined)
let lastImportId = 0

export const openShareImport = (initialUrl?: string): void =>
  pendingShareImport.set({ id: (lastImportId += 1), initialUrl })

/** Follows a link in this window, whatever it names. */
export function followAppLinkHere(url: string): void {
  const link = classifyAppUrl(url)
  if (link.kind === 'task-share') openShareImport(link.url)
  if (link.kind === 'ignore') pageLog('deep-link', 'unusable link ignored', { length: url.length }, 'warn')
  if (link.kind !== 'deep-link') return
  const { intent, dropped } = link
  if (dropped.length > 0) pageLog('deep-link', 'parameters dropped', { target: intent.target, dropped }, 'warn')
  pendingLinks.set([...pendingLinks.read(), { url, intent }])
}

/**
 * A task, session or note opens here, unless the link names a machine. For any other link the desktop, where there is one,
 * picks the window.
 */
export function openAppLink(text: string): void {
  const protocol = getHostBridge()?.protocol
  if (!protocol?.openLink || (parseEntityLink(text) && !linkMachineOf(text))) followAppLinkHere(text)
  else protocol.openLink(text).catch(() => {})
}
