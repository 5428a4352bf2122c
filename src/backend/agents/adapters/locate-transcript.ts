import type { ResumeSource } from '#common/session/record.ts'
import type { AgentAdapter } from './agent-adapter.ts'

export interface StoredConversationPlace {
  worktreePath: string
  accountId: string | null
  /** The program's own id of the conversation, where it is known. */
  platformSessionId?: string
  resumeHandle?: string
  resumeSource?: ResumeSource
}

/** The handle by which the conversation can be resumed; undefined when its transcript is gone. */
export async function locateTranscript(
  { externalTranscripts: transcripts }: AgentAdapter,
  { worktreePath, accountId, platformSessionId, resumeHandle, resumeSource }: StoredConversationPlace,
): Promise<string | undefined> {
  const handle = platformSessionId ?? resumeHandle
  if (!handle || !transcripts?.locate || transcripts.resumeWithoutLocating) return handle
  return (await transcripts.locate(handle, worktreePath, accountId, resumeSource)) && handle
}
