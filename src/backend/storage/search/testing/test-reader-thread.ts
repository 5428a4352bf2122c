import { conversationFormats } from '#backend/agents/adapters/conversation-formats.ts'
import { runReaderThread } from '#backend/agents/conversations/thread/reader-thread.ts'
import { testFormat } from './test-transcripts.ts'

/** Runs the thread that reads conversations. It also knows an agent program whose transcripts tests can write. */
runReaderThread({ ...conversationFormats, teller: testFormat })
