import { artifactPreviewHost, servedOrigin } from '#contract/desktop-channels/host-bridge.ts'
import type { HostBridge } from '#ui/foundation/host-bridge.ts'

/** Served by the desktop shell alone, so that what an agent made never runs on the origin of the pages. */
const desktopOrigin = servedOrigin(artifactPreviewHost)

/** Where a file of an artifact can be seen. The capability in it is all that it takes to read the artifact. */
export function artifactPreviewUrl(
  bindingKind: HostBridge['bindingKind'],
  capability: string,
  relativePath: string,
): string {
  const path = `/artifact-preview/${[capability, ...relativePath.split('/')].map(encodeURIComponent).join('/')}`
  return bindingKind === 'local' ? desktopOrigin + path : path
}
