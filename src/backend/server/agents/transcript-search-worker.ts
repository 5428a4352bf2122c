import { createReaderClient } from '#backend/agents/conversations/thread/reader-port.ts'
import { runSearchWorker } from '#backend/storage/search/worker/search-worker.ts'

// The thread that searches transcripts. What it indexes of agents' own conversations comes from the thread that reads them.
runSearchWorker(createReaderClient)
