import { saveBlob } from '#ui/foundation/host/save-blob.ts'

/** Whether a picture can be saved: only one whose data is in the conversation, and none from another site. */
export const canSaveImage = (src: string): boolean => /^data:image\/[\w.+-]+;base64,/.test(src)

export async function saveImage(src: string, position: number): Promise<void> {
  const response = await fetch(src)
  const image = await response.blob()
  await saveBlob(`image-${position}.${image.type.slice('image/'.length).replace('+xml', '')}`, image)
}
