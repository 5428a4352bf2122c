import { conversationFormats } from '#backend/agents/adapters/conversation-formats.ts'
import { runReaderThread } from '#backend/agents/conversations/thread/reader-thread.ts'
import { testFormat } from './test-transcripts.ts'

/** The thread that reads conversations, also of an agent program whose transcripts tests can write. */
runReaderThread({ ...conversationFormats, teller: testFormat })
