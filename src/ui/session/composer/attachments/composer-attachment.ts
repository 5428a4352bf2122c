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
