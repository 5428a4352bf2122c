/*
 * Starts the search worker with `createReaderClient` as its way to read conversations.
 */
import { createReaderClient } from '#backend/agents/conversations/thread/reader-port.ts'
import { runSearchWorker } from '../worker/search-worker.ts'

runSearchWorker(createReaderClient)
