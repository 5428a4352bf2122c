import type { SaveOutcome } from '#contract/desktop-channels/host-bridge.ts'
import { getHostBridge } from '../host-bridge.ts'

/** The browser reads the address after the click. */
const keepAddressMs = 60_000

/** Asks where the file goes; a browser may put it with the person's downloads. */
export async function saveBlob(name: string, blob: Blob): Promise<SaveOutcome> {
  const files = getHostBridge()?.files
  if (files?.saveFile) return files.saveFile(name, await blob.bytes())
  const url = URL.createObjectURL(blob)
  const link = document.createElement('a')
  link.href = url
  link.download = name
  link.click()
  setTimeout(() => URL.revokeObjectURL(url), keepAddressMs)
  return 'saved'
}
