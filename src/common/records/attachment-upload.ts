import { z } from 'zod'

const attachmentUploadSchema = z.object({
  target: z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('staging') }),
    z.object({ kind: z.literal('task'), taskId: z.string() }),
    z.object({ kind: z.literal('terminal'), terminalId: z.string() }),
    z.object({ kind: z.literal('session'), sessionId: z.string() }),
  ]),
  name: z.string(),
  mimeType: z.string(),
  description: z.string().optional(),
  /**
   * Names the upload, the same for each try at one file, so that a task gets it once, also when the answer to a try was
   * lost.
   */
  uploadId: z.string().optional(),
})

/** What a page says of a file that it uploads; the bytes travel beside it. */
export type AttachmentUpload = z.infer<typeof attachmentUploadSchema>
export type AttachmentUploadTarget = AttachmentUpload['target']

export function isAttachmentUpload(value: unknown): value is AttachmentUpload {
  return attachmentUploadSchema.safeParse(value).success
}
