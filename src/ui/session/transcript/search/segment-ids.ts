// Names of the pieces of a row. A piece inside a section has the section's id, a colon and its own name.

/** The section with a prompt's attachments, which stands above the text. */
export const attachmentsSegment = (entryId: string) => `${entryId}:files`
/**
 * The section with a tool call's title. It isn't part of the call's own section, because the title is visible while
 * that is closed.
 */
export const titleSegment = (callId: string) => `title:${callId}`
export const promptSegment = (callId: string) => `${callId}:prompt`
export const resultSegment = (callId: string) => `${callId}:result`
