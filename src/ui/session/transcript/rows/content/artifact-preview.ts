import { artifactPreviewHost, servedOrigin } from '#contract/desktop-channels/host-bridge.ts'
import type { HostBridge } from '#ui/foundation/host-bridge.ts'

/**
 * The origin from which agents' pages are served, so that their scripts never run on the application's own. Only the
 * desktop serves it.
 */
const desktopOrigin = servedOrigin(artifactPreviewHost)

/**
 * The address at which a file of an artifact can be opened. Whoever has it can read the artifact, because it contains
 * the access token.
 */
export function artifactPreviewUrl(
  bindingKind: HostBridge['bindingKind'],
  capability: string,
  relativePath: string,
): string {
  const path = `/artifact-preview/${[capability, ...relativePath.split('/')].map(encodeURIComponent).join('/')}`
  return bindingKind === 'local' ? desktopOrigin + path : path
}
