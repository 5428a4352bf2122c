import { antigravityId } from '#backend/agents/adapters/antigravity/program.ts'
import { translateStep } from '#backend/agents/adapters/antigravity/translate-step.ts'
import { auggieTranscriptReader } from '#backend/agents/adapters/auggie/history/search-reader.ts'
import { auggieId } from '#backend/agents/adapters/auggie/program.ts'
import { claudeCodeId } from '#backend/agents/adapters/claude-code/home.ts'
import { claudeTranscriptReader } from '#backend/agents/adapters/claude-code/transcripts/translate-line.ts'
import { codexId } from '#backend/agents/adapters/codex/home.ts'
import { codexTranscriptReader } from '#backend/agents/adapters/codex/rollouts/translate-line.ts'
import { copilotId } from '#backend/agents/adapters/copilot/home.ts'
import { translateLine as translateCopilotLine } from '#backend/agents/adapters/copilot/translate-line.ts'
import { cursorId } from '#backend/agents/adapters/cursor/layout.ts'
import { grokId } from '#backend/agents/adapters/grok/home.ts'
import { translateLine as translateGrokLine } from '#backend/agents/adapters/grok/translate-line.ts'
import { openCodeId } from '#backend/agents/adapters/opencode/home.ts'
import { piId } from '#backend/agents/adapters/pi/home.ts'
import { translateLine as translatePiLine } from '#backend/agents/adapters/pi/translate-line.ts'
import { lineCopyReader } from '#backend/agents/terminal/transcripts/line-copies.ts'
import { runSearchWorker } from '#backend/storage/search/worker/search-worker.ts'

// The thread that searches transcripts, with a reader for the files of each agent program.
runSearchWorker({
  [claudeCodeId]: claudeTranscriptReader,
  [codexId]: codexTranscriptReader,
  [copilotId]: { translateLine: translateCopilotLine },
  [grokId]: { translateLine: translateGrokLine },
  [piId]: { translateLine: translatePiLine },
  [openCodeId]: lineCopyReader,
  [cursorId]: lineCopyReader,
  [auggieId]: auggieTranscriptReader,
  [antigravityId]: { translateLine: translateStep },
})
