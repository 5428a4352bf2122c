import type { HostThemes } from '#contract/desktop-channels/host-bridge.ts'
import type { HostCapabilities } from '#contract/requests/host.ts'
import type { GalleryEntry, ThemeInstallResult, ThemeListing } from '#common/themes/theme-listing.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/** The themes folder of the computer that shows the window, whichever machine's back end it is bound to. */
export interface ThemesBridge extends Required<HostThemes> {
  list(): Promise<ThemeListing>
  rescan(): Promise<ThemeListing>
  capabilities(): Promise<HostCapabilities>
  gallery(): Promise<GalleryEntry[]>
  installGallery(slug: string, options?: { replace: boolean }): Promise<ThemeInstallResult>
  installFromHost(
    text: string,
    file: string,
    options: { follow: boolean; replace?: boolean },
  ): Promise<ThemeInstallResult>
  hostOwned(): Promise<string[]>
}

const operations: readonly (keyof HostThemes)[] = [
  'list',
  'rescan',
  'openFolder',
  'trash',
  'capabilities',
  'gallery',
  'installGallery',
  'installFromHost',
  'read',
  'hostOwned',
  'adoptForHost',
  'onChanged',
]

/** Nothing in a plain browser, and in a desktop that lacks any of the operations. */
export function themesBridge(): ThemesBridge | undefined {
  const themes = getHostBridge()?.themes
  return operations.every((name) => typeof themes?.[name] === 'function') ? (themes as ThemesBridge) : undefined
}

/** Nothing unless the window shows another machine. */
export function findBoundHost(): { connectionId: string; name: string } | undefined {
  const { bindingKind, remote } = getHostBridge() ?? {}
  if (bindingKind !== 'remote') return undefined
  const { configId = location.origin, name = location.hostname } = remote?.connection ?? {}
  return { connectionId: configId, name }
}
