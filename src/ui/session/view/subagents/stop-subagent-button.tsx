/*
 * Asks for a subagent to be stopped and stays disabled for as long as a stop is known to be under
 * way. That knowledge comes from the button's own mutation and from prompts whose origin names
 * this tool call, so it also holds after the button has been mounted anew.
 */
import type { SessionOrigin } from '#common/records/session-origin.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import type { QueuedPrompt } from '#ui/session/transcript/stream/stream-state.ts'
import { useStopSubagent } from '../actions/turns.ts'

interface StopSubagentButtonProps {
  sessionId: string
  toolCallId: string
  name: string
  /** `parent`: only the agent that started the subagent can stop it, so that agent is asked to. */
  stopVia?: 'parent' | undefined
  messages: readonly TranscriptEntry[]
  queuedPrompts: readonly QueuedPrompt[]
}

export function StopSubagentButton({
  sessionId,
  toolCallId,
  name,
  stopVia,
  messages,
  queuedPrompts,
}: StopSubagentButtonProps) {
  const t = useTranslation()
  const { data, isPending, mutate } = useStopSubagent()
  const stopsThis = (origin: SessionOrigin | undefined) =>
    origin?.kind === 'subagent' && origin.action === 'stop' && origin.toolCallId === toolCallId
  // A stop passed on by the parent agent is a prompt. It is looked for both in the queue and among
  // the user entries of the transcript.
  const isAsked =
    queuedPrompts.some(({ origin }) => stopsThis(origin)) ||
    messages.some((entry) => entry.type === 'user' && stopsThis(entry.origin))
  // An outcome other than 'stopped' enables the button again, unless such a prompt exists.
  const isStopping = isPending || isAsked || data?.outcome === 'stopped'
  const label = stopVia === 'parent' ? 'chat.subagentPane.stopViaParent' : 'chat.subagentPane.stop'
  return (
    <Button
      variant="destructive-ghost"
      size="xs"
      disabled={isStopping}
      onClick={() => mutate({ sessionId, toolCallId, name })}
    >
      {t(isStopping ? 'chat.subagentPane.stopping' : label)}
    </Button>
  )
}
