import { hash } from 'node:crypto'
import type { DiscoveredConversation } from '#common/agents/discovered-conversation.ts'
import { LruMap } from '#common/collections/lru-map.ts'
import { promptTitleOf } from '#backend/agents/adapters/shared/prompt-title.ts'
import { collectFrom } from '#backend/agents/adapters/shared/stored-files.ts'
import type { TranscriptFiles } from '#backend/agents/sessions/manager/ports/transcript-files.ts'

/**
 * How many conversations are named at most. Their transcripts are read for that, and a folder with years of them must
 * be listed all the same.
 */
const mostNamed = 50
const mostRemembered = 1000

/** Names conversations that their programs have not named: by the first prompt that is read of them. */
export function createPromptTitles(files: TranscriptFiles) {
  const titles = new LruMap<string, string | null>(mostRemembered)

  async function findTitle(conversation: DiscoveredConversation): Promise<string | null> {
    const { adapterId, accountId, conversationScope, cwd, lastActiveAt, resumeSource, sessionId } = conversation
    const source = { adapterId, platformSessionId: sessionId, accountId, conversationScope, cwd, resumeSource }
    const key = hash('sha1', JSON.stringify([source, lastActiveAt]))
    const known = titles.get(key)
    if (known !== undefined) return known
    const { log } = await files.read(source)
    const prompts = log.values().map(({ update }) => (update.type === 'user_prompt' ? update.text : undefined))
    const title = prompts.map(promptTitleOf).find(Boolean) ?? null
    titles.set(key, title)
    return title
  }

  /** Names the newest conversations, which come first, and keeps the order of all. */
  return async (conversations: readonly DiscoveredConversation[]): Promise<DiscoveredConversation[]> => {
    const unnamed = conversations.filter(({ previewAvailable, title }) => !title && previewAvailable)
    const found = await collectFrom(unnamed.slice(0, mostNamed), async (conversation) => {
      const title = await findTitle(conversation)
      return title ? ([conversation, title] as const) : undefined
    })
    const titleOf = new Map(found)
    return conversations.map((each) => ({ ...each, title: titleOf.get(each) ?? each.title ?? null }))
  }
}
