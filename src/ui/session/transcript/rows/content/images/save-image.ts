import { saveBlob } from '#ui/foundation/host/save-blob.ts'

/** Pictures that came with the conversation. Those of other sites are theirs to offer. */
export const canSaveImage = (src: string): boolean => /^data:image\/[\w.+-]+;base64,/.test(src)

export async function saveImage(src: string, position: number): Promise<void> {
  const response = await fetch(src)
  const image = await response.blob()
  await saveBlob(`image-${position}.${image.type.slice('image/'.length).replace('+xml', '')}`, image)
}
