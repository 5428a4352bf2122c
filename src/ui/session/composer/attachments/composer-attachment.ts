import type { PromptAttachment } from '#common/session/attachments.ts'

/** A file or link that is sent with the prompt. */
export interface ComposerAttachment {
  id: string
  name: string
  mimeType: string
  /** The bytes of a file that only the page has. Pictures keep theirs for the thumbnail, even when they have a path. */
  blob?: Blob
  /** The file's path on the back end's computer. */
  path?: string
  status?: 'uploading'
  /** The progress of the upload, from 0 to 1. */
  progress?: number
  uploaded?: true
  /** Set for a pasted link, which is no file. */
  pastedLink?: { link: string }
}

/** Counts the files, because links aren't sent as files. */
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

/** Makes a composer's attachment of a file that the back end has already. */
export const composerAttachmentOf = ({ name, mimeType, path }: PromptAttachment): ComposerAttachment => ({
  id: createId(),
  name,
  mimeType,
  path,
})
