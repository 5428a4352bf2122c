/*
 * Starts the search worker with `transcriptReaders` as its way to read conversations.
 */
import { runSearchWorker } from './search-worker.ts'
import { transcriptReaders } from './transcript-readers.ts'

runSearchWorker(transcriptReaders)
