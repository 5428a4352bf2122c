import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/** Pictures that came with the conversation. Those of other sites are theirs to offer. */
export const canSaveImage = (src: string): boolean => /^data:image\/[\w.+-]+;base64,/.test(src)

/** Asks where the picture goes; a browser may put it with the person's downloads. */
export async function saveImage(src: string, position: number): Promise<void> {
  const response = await fetch(src)
  const image = await response.blob()
  const name = `image-${position}.${image.type.slice('image/'.length).replace('+xml', '')}`
  const files = getHostBridge()?.files
  if (files?.saveFile) {
    await files.saveFile(name, await image.bytes())
    return
  }
  const url = URL.createObjectURL(image)
  const link = document.createElement('a')
  link.href = url
  link.download = name
  link.click()
  // The browser reads the address after the click.
  setTimeout(() => URL.revokeObjectURL(url), 60_000)
}
