import { testReader } from './test-transcripts.ts'
import { runSearchWorker } from '../worker/search-worker.ts'

/** The search worker, for an agent program whose transcripts tests can write. */
runSearchWorker({ teller: testReader })
