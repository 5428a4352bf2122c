import { conversationFormats } from '#backend/agents/adapters/conversation-formats.ts'
import { runReaderThread } from './reader-thread.ts'

// The thread that reads what agent programs write of their conversations.
runReaderThread(conversationFormats)
