import type { AdapterFactory } from './adapter-host.ts'
import type { AgentAdapterId } from './agent-adapter.ts'
import { createAntigravityAdapter } from './antigravity/antigravity.ts'
import { createAuggieAdapter } from './auggie/auggie.ts'
import { createClaudeCodeAdapter } from './claude-code/claude-code.ts'
import { createCodexAdapter } from './codex/codex.ts'
import { createCopilotAdapter } from './copilot/copilot.ts'
import { createCursorAdapter } from './cursor/cursor.ts'
import { createGrokAdapter } from './grok/grok.ts'
import { createOpenCodeAdapter } from './opencode/opencode.ts'
import { createPiAdapter } from './pi/pi.ts'

/** The agents that Orvane knows by name, in the order in which they are shown. */
const builtInAgents: Readonly<Record<AgentAdapterId, AdapterFactory>> = {
  'claude-code': createClaudeCodeAdapter,
  codex: createCodexAdapter,
  copilot: createCopilotAdapter,
  cursor: createCursorAdapter,
  grok: createGrokAdapter,
  opencode: createOpenCodeAdapter,
  pi: createPiAdapter,
  auggie: createAuggieAdapter,
  antigravity: createAntigravityAdapter,
}

/**
 * All of them, unless `ORVANE_AGENTS` lists ids. Tests set it to `none`, so that they never start a program or read a
 * login that the machine has by itself.
 */
export function listBuiltInAgents({ ORVANE_AGENTS: wanted }: NodeJS.ProcessEnv): AdapterFactory[] {
  const ids = wanted ? wanted.split(',') : Object.keys(builtInAgents)
  return Object.entries(builtInAgents).flatMap(([id, create]) => (ids.includes(id) ? [create] : []))
}
