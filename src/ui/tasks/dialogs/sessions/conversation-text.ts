import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { headlineOf } from '#ui/session/transcript/requests/tools/call-headline.ts'
import { isTextBlock, mergeAssistantContent } from '#ui/session/transcript/rows/content/assistant-content.ts'
import type { TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import { foldHistoryPage } from '#ui/session/transcript/stream/history/fold-history.ts'
import { shownRows } from '#ui/session/transcript/stream/shown-rows.ts'
import type { SessionStreamState } from '#ui/session/transcript/stream/stream-state.ts'

/** All rows of a session, from its first prompt on. What a view of it has loaded stays as it is. */
export async function readWholeConversation(
  agent: BackendClient['agent'],
  sessionId: string,
): Promise<readonly TranscriptEntry[]> {
  let state: SessionStreamState | undefined
  for (;;) {
    const since = state?.epoch ? { epoch: state.epoch, sinceSeq: state.lastSeq } : undefined
    const folded = foldHistoryPage(state, await agent.getSessionHistory(sessionId, since), sessionId)
    const hasGrown = folded.state.lastSeq > (state?.lastSeq ?? 0)
    state = folded.state
    if (!folded.needsRefetch || !hasGrown) return shownRows(state)
  }
}

interface ConversationTextOptions {
  /** Names over the messages of the person and of the agent. */
  speakers: { user: string; agent: string }
  /** A line for each thing that the agent did. */
  withSteps: boolean
}

/** What was said, as Markdown. Messages of the same speaker stand under one heading. */
export function conversationText(
  entries: readonly TranscriptEntry[],
  { speakers, withSteps }: ConversationTextOptions,
): string {
  const parts: string[] = []
  let speaking: string | undefined
  function say(speaker: string, text: string) {
    if (text.trim() === '') return
    if (speaker !== speaking) parts.push(`## ${speaker}`)
    speaking = speaker
    parts.push(text.trim())
  }
  for (const entry of entries) {
    // A subagent talks to the agent, and not to the person.
    if (entry.parentToolCallId) continue
    if (entry.type === 'user') say(speakers.user, entry.content)
    if (entry.type === 'assistant') {
      const blocks = mergeAssistantContent(entry.content).filter(isTextBlock)
      say(speakers.agent, blocks.map(({ text }) => text).join('\n\n'))
    }
    if (entry.type === 'tool_call' && withSteps) {
      const { title, detail } = headlineOf(entry)
      say(speakers.agent, `> ${[title, detail].filter(Boolean).join(' — ').replaceAll('\n', '\n> ')}`)
    }
  }
  return parts.join('\n\n')
}
