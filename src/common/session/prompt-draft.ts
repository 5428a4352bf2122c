/** Where the editor drafts keep what stands in a session's composer: scope, id and field. */
export const promptDraftOf = (sessionId: string) => ['session', sessionId, 'prompt'] as const
