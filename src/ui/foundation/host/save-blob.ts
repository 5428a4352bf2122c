import { getHostBridge } from '../host-bridge.ts'

/** The browser reads the address after the click. */
const keepAddressMs = 60_000

/** Asks where the file goes; a browser may put it with the person's downloads. */
export async function saveBlob(name: string, blob: Blob): Promise<void> {
  const files = getHostBridge()?.files
  if (files?.saveFile) {
    await files.saveFile(name, await blob.bytes())
    return
  }
  const url = URL.createObjectURL(blob)
  const link = document.createElement('a')
  link.href = url
  link.download = name
  link.click()
  setTimeout(() => URL.revokeObjectURL(url), keepAddressMs)
}
