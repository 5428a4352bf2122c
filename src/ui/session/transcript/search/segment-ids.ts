// Names of the pieces of a row. A piece inside a section has the section's id, a colon and its own name.

/** The files that were sent with a prompt stand above its words. */
export const attachmentsSegment = (entryId: string) => `${entryId}:files`
/** Not inside of the call's section: its title can be read while that is closed. */
export const titleSegment = (callId: string) => `title:${callId}`
export const promptSegment = (callId: string) => `${callId}:prompt`
export const resultSegment = (callId: string) => `${callId}:result`
