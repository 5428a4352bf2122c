import type { PromptAttachment } from '#common/session/attachments.ts'

/** A file, or a link, that goes with the prompt a person is writing. */
export interface ComposerAttachment {
  id: string
  name: string
  mimeType: string
  /** Its bytes, of a file that only the page has. Pictures with a path keep theirs for the thumbnail. */
  blob?: Blob
  /** Where the back end finds it. */
  path?: string
  status?: 'uploading'
  /** From 0 to 1, while it is uploaded. */
  progress?: number
  uploaded?: true
  /** Stands for a link that was pasted, and not for a file. */
  pastedLink?: { link: string }
}

/** Links are sent as what they stand for, and not as files. */
export const countAttachments = (attachments: readonly ComposerAttachment[]): number =>
  attachments.filter(({ pastedLink }) => !pastedLink).length

export const isBlankDraft = ({
  text,
  attachments,
}: {
  text: string
  attachments: readonly ComposerAttachment[]
}): boolean => text.trim() === '' && countAttachments(attachments) === 0

export const isImage = ({ mimeType }: Pick<ComposerAttachment, 'mimeType'>): boolean => mimeType.startsWith('image/')

export const createId = (): string => crypto.getRandomValues(new Uint8Array(16)).toHex()

/** A file that the back end has already. */
export const composerAttachmentOf = ({ name, mimeType, path }: PromptAttachment): ComposerAttachment => ({
  id: createId(),
  name,
  mimeType,
  path,
})
