import { claudeCodeId } from '#backend/agents/adapters/claude-code/home.ts'
import { claudeTranscriptReader } from '#backend/agents/adapters/claude-code/transcripts/translate-line.ts'
import { codexId } from '#backend/agents/adapters/codex/home.ts'
import { codexTranscriptReader } from '#backend/agents/adapters/codex/rollouts/translate-line.ts'
import { runSearchWorker } from '#backend/storage/search/worker/search-worker.ts'

// The thread that searches transcripts, with a reader for the files of each agent program.
runSearchWorker({ [claudeCodeId]: claudeTranscriptReader, [codexId]: codexTranscriptReader })
