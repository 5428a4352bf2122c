/*
 * Picks the brand mark for an adapter id and passes the remaining props on to it.
 */
import {
  AgentBotMark,
  AnthropicMark,
  AntigravityMark,
  CopilotMark,
  CursorMark,
  DiamondMark,
  GrokMark,
  OpenAIMark,
  OpenCodeMark,
  PiMark,
  type Mark,
  type MarkProps,
} from './brand-marks.tsx'

const marks: Readonly<Record<string, Mark>> = {
  'claude-code': AnthropicMark,
  codex: OpenAIMark,
  copilot: CopilotMark,
  cursor: CursorMark,
  grok: GrokMark,
  opencode: OpenCodeMark,
  pi: PiMark,
  auggie: DiamondMark,
  antigravity: AntigravityMark,
}

/** The mark of an agent's maker; a person's own agents share one. */
export function AgentMark({ adapterId, ...props }: MarkProps & { adapterId: string }) {
  // An unlisted id such as my-agent finds nothing in the table and falls back to the shared bot.
  const Brand = marks[adapterId] ?? AgentBotMark
  return <Brand {...props} />
}
