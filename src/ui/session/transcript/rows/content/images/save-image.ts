/** Pictures that came with the conversation. Those of other sites are theirs to offer. */
export const canSaveImage = (src: string): boolean => /^data:image\/[\w.+-]+;base64,/.test(src)

/** Lets the browser ask where the file goes, or put it where the person has their downloads. */
export async function saveImage(src: string, position: number): Promise<void> {
  const response = await fetch(src)
  const image = await response.blob()
  const url = URL.createObjectURL(image)
  const link = document.createElement('a')
  link.href = url
  link.download = `image-${position}.${image.type.slice('image/'.length).replace('+xml', '')}`
  link.click()
  // The browser reads the address after the click.
  setTimeout(() => URL.revokeObjectURL(url), 60_000)
}
