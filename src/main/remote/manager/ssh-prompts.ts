/*
 * Carries a question from SSH to a page and the person's answer back, trying suitable windows one
 * after another. Each attempt puts an entry in a shared map under the notice's id, and the two
 * native channels look it up there to acknowledge or answer. A window has one time limit to take
 * the question, and the question as a whole has another for being answered. A window that
 * declines, closes or stays silent hands over to the next, while an answer, an expiry or an abort
 * ends the search.
 */
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { SshPromptNotice } from '#common/remote/ssh-prompt.ts'
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import { mayShowConnectionPrompt } from '#contract/desktop-channels/page-prompts.ts'
import type { SshPromptAnswer, SshPrompter, SshPromptRequest } from '#backend/remote/ssh/askpass/credentials.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../../desktop-context.ts'
import type { NativeChannels } from '../../native/channels.ts'
import { parseSshPromptReply } from '../../native/ssh-prompt-reply.ts'

export interface SshPrompts {
  /** Asks in this window; without it, in the one that the person used last. */
  prompterFor: (config: ConnectionConfig, windowId: number | undefined) => SshPrompter
  canPrompt: () => Promise<boolean>
  channels: NativeChannels
}

export interface SshPromptPorts extends Pick<DesktopContext, 'windows'> {
  /** The saved connection whose page the window shows; undefined for this computer's own pages. */
  shownConnection: (window: ShellWindow) => string | undefined
  ackMs?: number
  answerMs?: number
}

/** SSH servers hang up on those who take longer than two minutes. */
const standardAnswerMs = 110_000
/** A window that has just opened takes a while to listen. */
const standardAckMs = 15_000
const repeatMs = 500

interface OpenPrompt {
  window: ShellWindow
  notice: SshPromptNotice
  taken(isTaken: boolean): void
  settle(answer: SshPromptAnswer): void
}

/** Shows what SSH asks in the windows of the person, one window at a time. */
export function createSshPrompts({
  windows,
  shownConnection,
  ackMs = standardAckMs,
  answerMs = standardAnswerMs,
}: SshPromptPorts): SshPrompts {
  // Holds an entry only while `askIn` waits on a window; `end` removes it, so a late
  // acknowledgement or answer finds nothing and is ignored.
  const open = new Map<string, OpenPrompt>()

  /** The asking one first, then whichever may know of this connection. */
  function candidates(configId: string, windowId: number | undefined): ShellWindow[] {
    const main = windows.main()
    const listed = windows.list().filter(({ page }) => !page.crashed)
    // The Set keeps the first place of each window. With main 1, listed windows 1, 2, 3 and asking
    // window 3, the order becomes 3, 1, 2. An unknown or missing `windowId` simply adds nothing in
    // front.
    const ordered = [...listed.filter(({ id }) => id === windowId), ...(main ? [main] : []), ...listed]
    return [...new Set(ordered)].filter((window) => {
      const shown = shownConnection(window)
      const place = shown === undefined ? ({ kind: 'local' } as const) : ({ kind: 'remote', configId: shown } as const)
      return windows.kindOf(window) !== 'launcher' && mayShowConnectionPrompt({ id: '', configId }, place)
    })
  }

  /** Nothing when the window doesn't take the question. */
  function askIn(
    window: ShellWindow,
    notice: SshPromptNotice,
    signal: AbortSignal,
  ): Promise<SshPromptAnswer | undefined> {
    const { page } = window
    const { promise, resolve } = Promise.withResolvers<SshPromptAnswer | undefined>()
    // Every way out passes through here, so that timers, listeners and the map entry go together.
    // Undefined means that the next window may be asked; any answer, the expired one included,
    // stops the search.
    const end = (answer: SshPromptAnswer | undefined) => {
      clear()
      open.delete(notice.id)
      for (const stop of stops) stop()
      signal.removeEventListener('abort', dismiss)
      resolve(answer)
    }
    // For endings that the page doesn't know of: it is told to take the question down, unless its
    // window is already destroyed.
    const withdraw = (answer: SshPromptAnswer | undefined) => {
      if (!window.destroyed) page.send(windowEvents.sshPromptDismiss, notice.id)
      end(answer)
    }
    const dismiss = () => withdraw({ type: 'expired' })
    let timer: NodeJS.Timeout | undefined
    let repeat: NodeJS.Timeout | undefined
    const clear = () => {
      clearTimeout(timer)
      clearInterval(repeat)
    }
    /** Until the page answers: it may not listen yet, and knows by the id what it has heard already. */
    const offer = () => {
      // Clearing first keeps a single pair of timers when a new document makes the question be
      // offered again. With the standard values the page hears it at once and then every 500 ms,
      // until 15 seconds have passed without a reply.
      clear()
      timer = setTimeout(withdraw, ackMs, undefined)
      repeat = setInterval(() => page.send(windowEvents.sshPrompt, notice), repeatMs)
      page.send(windowEvents.sshPrompt, notice)
    }
    // A closed window or lost page can't answer, so the search moves on. A newly loaded document
    // has lost the question and is offered it afresh, even if the former one had taken it; moves
    // within the same document change nothing.
    const stops = [
      window.on('closed', () => end(undefined)),
      page.on('gone', () => end(undefined)),
      page.on('committed', (_url, isSameDocument) => !isSameDocument && offer()),
    ]
    // An already aborted signal would not fire this listener, which is why `ask` checks
    // `signal.aborted` before each window.
    signal.addEventListener('abort', dismiss, { once: true })
    open.set(notice.id, {
      window,
      notice,
      settle: end,
      // Taking the question ends the repeats and swaps the short limit for the time left until
      // `expiresAt`. Declining it leads to the next window.
      taken(isTaken) {
        if (!isTaken) return end(undefined)
        clear()
        timer = setTimeout(dismiss, Math.max(0, notice.expiresAt - Date.now()))
        if (window.minimized) window.restore()
      },
    })
    offer()
    return promise
  }

  async function ask(
    request: SshPromptRequest,
    configId: string,
    windowId: number | undefined,
    signal: AbortSignal,
  ): Promise<SshPromptAnswer> {
    // Only a passphrase that `ssh` itself asks for, with a known key path, offers skipping the key
    // and remembering the answer. A password prompt gets false for both.
    const isPassphrase = request.kind === 'passphrase' && request.origin === 'ssh' && request.keyPath !== undefined
    const notice: SshPromptNotice = {
      ...request,
      configId,
      canSkipKey: isPassphrase,
      canRemember: isPassphrase,
      expiresAt: Date.now() + answerMs,
    }
    // All windows share the one `expiresAt` set above. If two windows each let 15 seconds pass,
    // the third has about 80 of the 110 seconds left.
    for (const window of candidates(configId, windowId)) {
      if (signal.aborted) break
      const answer = window.destroyed ? undefined : await askIn(window, notice, signal)
      if (answer) return answer
    }
    return { type: 'expired' }
  }

  // The id comes from a page, so it may be of any type. An entry counts only for the window that
  // was asked; another window that names the same id gets undefined.
  const find = (window: ShellWindow, id: unknown) => {
    const prompt = typeof id === 'string' ? open.get(id) : undefined
    return prompt?.window === window ? prompt : undefined
  }
  return {
    canPrompt: async () => windows.list().length > 0,
    prompterFor: ({ id: configId }, windowId) => ({
      isOpen: () => candidates(configId, windowId).length > 0,
      ask: (request, signal) => ask(request, configId, windowId, signal),
    }),
    channels: {
      'native:remote:ack-ssh-prompt': ({ window }, id, isTaken) => find(window, id)?.taken(isTaken === true),
      'native:remote:answer-ssh-prompt'({ window }, id, reply) {
        // An unknown or finished id is passed over in silence. A reply that doesn't fit an open
        // question throws and leaves that open, so the page can still send a proper one before the
        // time is up.
        const prompt = find(window, id)
        const answer = prompt && parseSshPromptReply(reply, prompt.notice)
        if (prompt && !answer) throw new Error('That is no answer to the question of SSH.')
        if (answer) prompt?.settle(answer)
      },
    },
  }
}
