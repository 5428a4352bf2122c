import { antigravityId } from './antigravity/program.ts'
import { antigravityConversations } from './antigravity/translate-step.ts'
import { auggieConversations } from './auggie/history/conversation.ts'
import { auggieId } from './auggie/program.ts'
import { claudeCodeId } from './claude-code/home.ts'
import { claudeConversations } from './claude-code/transcripts/translate-line.ts'
import { codexId } from './codex/home.ts'
import { codexConversations } from './codex/rollouts/translate-line.ts'
import { copilotId } from './copilot/home.ts'
import { copilotConversations } from './copilot/translate-line.ts'
import { cursorConversations } from './cursor/chat-store.ts'
import { cursorId } from './cursor/layout.ts'
import { grokId } from './grok/home.ts'
import { grokConversations } from './grok/translate-line.ts'
import type { ConversationFormats } from './members/conversation-format.ts'
import { openCodeConversations } from './opencode/conversation.ts'
import { openCodeId } from './opencode/home.ts'
import { piId } from './pi/home.ts'
import { piConversations } from './pi/translate-line.ts'

/**
 * The formats of all conversations. The thread that reads them has no adapters, only what these know of their programs'
 * files.
 */
export const conversationFormats: ConversationFormats = {
  [antigravityId]: antigravityConversations,
  [auggieId]: auggieConversations,
  [claudeCodeId]: claudeConversations,
  [codexId]: codexConversations,
  [copilotId]: copilotConversations,
  [cursorId]: cursorConversations,
  [grokId]: grokConversations,
  [openCodeId]: openCodeConversations,
  [piId]: piConversations,
}
