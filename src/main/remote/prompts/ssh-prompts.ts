/*
 * Fits SSH's questions to the shared window prompts, which choose the window, repeat the question
 * and wait for the page. What is added here is the notice's time limit, the choices offered for a
 * key's passphrase, and the parser for replies. Withdrawn and unshown questions both end as an
 * expired answer.
 */
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { SshPromptNotice } from '#common/remote/ssh-prompt.ts'
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { SshPromptAnswer, SshPrompter } from '#backend/remote/ssh/askpass/credentials.ts'
import type { NativeChannels } from '../../native/channels.ts'
import { parseSshPromptReply } from '../../native/ssh-prompt-reply.ts'
import { createWindowPrompts, type WindowPromptPorts } from './window-prompts.ts'

export interface SshPrompts {
  /** Asks in this window; without it, in the one that the person used last. */
  prompterFor: (config: ConnectionConfig, windowId: number | undefined) => SshPrompter
  canPrompt: () => Promise<boolean>
  channels: NativeChannels
}

/** SSH servers hang up on those who take longer than two minutes. */
const answerMs = 110_000

/** Shows what SSH asks in the windows of the person. */
export function createSshPrompts(ports: WindowPromptPorts): SshPrompts {
  const prompts = createWindowPrompts<SshPromptNotice & { configId: string }, SshPromptAnswer>(ports, {
    events: { show: windowEvents.sshPrompt, dismiss: windowEvents.sshPromptDismiss },
    channels: { ack: 'native:remote:ack-ssh-prompt', answer: 'native:remote:answer-ssh-prompt' },
    parseAnswer: parseSshPromptReply,
    withdrawn: { type: 'expired' },
  })
  return {
    channels: prompts.channels,
    // Only asks whether there is any window at all; `isOpen` is the stricter check, for windows
    // that may show this connection's questions.
    canPrompt: async () => ports.windows.list().length > 0,
    prompterFor: ({ id: configId }, windowId) => ({
      isOpen: () => prompts.canAsk(configId, windowId),
      async ask(request, signal) {
        // A passphrase asked by `ssh` with a key path can be skipped or remembered; without the
        // path, or for another kind of question, both are false.
        const isPassphrase = request.kind === 'passphrase' && request.origin === 'ssh' && request.keyPath !== undefined
        const notice = {
          ...request,
          configId,
          canSkipKey: isPassphrase,
          canRemember: isPassphrase,
          expiresAt: Date.now() + answerMs,
        }
        // Undefined means that no window took the question. SSH's side expects an answer in any
        // case, so that becomes an expired one.
        return (await prompts.ask(notice, windowId, signal)) ?? { type: 'expired' }
      },
    }),
  }
}
