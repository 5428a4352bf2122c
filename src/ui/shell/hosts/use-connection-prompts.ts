/*
 * Subscribes to the prompts of one kind, tells the host for each whether this window takes it, and
 * queues those it took. The head of the queue is returned with the functions that remove or answer
 * it, and removing it brings up the next.
 */
import { useEffect, useState } from 'react'
import { mayShowConnectionPrompt, type ConnectionPrompt } from '#contract/desktop-channels/page-prompts.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { withPrompt, withoutPrompt } from './prompt-queue.ts'

/** The members of the bridge by which each host hears and answers. */
const channels = {
  SshPromptHost: { on: 'onSshPrompt', ack: 'ackSshPrompt', onDismiss: 'onSshPromptDismiss', answer: 'answerSshPrompt' },
  AccountChoiceHost: {
    on: 'onAccountChoice',
    ack: 'ackAccountChoice',
    onDismiss: 'onAccountChoiceDismiss',
    answer: 'answerAccountChoice',
  },
} as const

/** The oldest prompt that this window has taken. Without a dialog for them it declines all, so that another window asks. */
export function useConnectionPrompts(name: keyof typeof channels, hasDialog: boolean) {
  const [queue, setQueue] = useState<readonly ConnectionPrompt[]>([])
  useEffect(() => {
    const { remote, bindingKind: kind = 'local' } = getHostBridge() ?? {}
    const { on, ack, onDismiss } = channels[name]
    const stops = [
      remote?.[on]?.((prompt) => {
        // A window without a connection passes undefined as configId, and a bridge without a
        // binding kind counts as local.
        const isTaken = hasDialog && mayShowConnectionPrompt(prompt, { kind, configId: remote.connection?.configId })
        logFailure(`${name}.ack`, Promise.resolve(remote[ack]?.(prompt.id, isTaken)))
        if (isTaken) setQueue(withPrompt(prompt))
      }),
      remote?.[onDismiss]?.((id) => setQueue(withoutPrompt(id))),
    ]
    return () => stops.forEach((stop) => stop?.())
  }, [name, hasDialog])

  const [request] = queue
  if (!request) return undefined
  const drop = () => setQueue(withoutPrompt(request.id))
  const answer = (reply: unknown) => {
    // The prompt goes first, so the dialog closes without waiting for the bridge. A failed answer
    // is logged and the prompt doesn't return.
    drop()
    logFailure(`${name}.answer`, Promise.resolve(getHostBridge()?.remote?.[channels[name].answer]?.(request.id, reply)))
  }
  return { request, drop, answer }
}
