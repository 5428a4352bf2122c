import { mayShowConnectionPrompt, type ConnectionPrompt } from '#contract/desktop-channels/page-prompts.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../../desktop-context.ts'
import type { NativeChannels } from '../../native/channels.ts'

export interface WindowPromptPorts extends Pick<DesktopContext, 'windows'> {
  /** The saved connection whose page the window shows; undefined for this computer's own pages. */
  shownConnection: (window: ShellWindow) => string | undefined
  ackMs?: number
}

export interface WindowPrompt extends ConnectionPrompt {
  configId: string
  /** When the question ends, in milliseconds. Without it, that waits for as long as somebody wants the answer. */
  expiresAt?: number
}

/** How one kind of question travels to pages, and its answer back. */
export interface PromptKind<Prompt extends WindowPrompt, Answer> {
  events: { show: string; dismiss: string }
  channels: { ack: string; answer: string }
  /** The page's answer; undefined for what doesn't answer this question. */
  parseAnswer: (value: unknown, prompt: Prompt) => Answer | undefined
  /** Stands for the answer once nobody wants it any more, or its time is over. */
  withdrawn: Answer
}

export interface WindowPrompts<Prompt extends WindowPrompt, Answer> {
  /** Whether a window is there that may show questions of this connection. */
  canAsk(configId: string, windowId: number | undefined): boolean
  /** Asks in this window first; without it, in the one that the person used last. Nothing when no window took the question. */
  ask(prompt: Prompt, windowId: number | undefined, signal: AbortSignal): Promise<Answer | undefined>
  channels: NativeChannels
}

interface OpenPrompt<Prompt, Answer> {
  window: ShellWindow
  prompt: Prompt
  taken(isTaken: boolean): void
  settle(answer: Answer): void
}

/** A window that has just opened takes a while to listen. */
const standardAckMs = 15_000
const repeatMs = 500

/** Shows what a connection asks in the windows of the person, one window at a time. */
export function createWindowPrompts<Prompt extends WindowPrompt, Answer>(
  { windows, shownConnection, ackMs = standardAckMs }: WindowPromptPorts,
  { events, channels, parseAnswer, withdrawn }: PromptKind<Prompt, Answer>,
): WindowPrompts<Prompt, Answer> {
  const open = new Map<string, OpenPrompt<Prompt, Answer>>()

  /** The asking one first, then whichever may know of this connection. */
  function candidates(configId: string, windowId: number | undefined): ShellWindow[] {
    const main = windows.main()
    const listed = windows.list().filter(({ page }) => !page.crashed)
    const ordered = [...listed.filter(({ id }) => id === windowId), ...(main ? [main] : []), ...listed]
    return [...new Set(ordered)].filter((window) => {
      const shown = shownConnection(window)
      const place = shown === undefined ? ({ kind: 'local' } as const) : ({ kind: 'remote', configId: shown } as const)
      return windows.kindOf(window) !== 'launcher' && mayShowConnectionPrompt({ id: '', configId }, place)
    })
  }

  /** Asks in one window. Undefined when that doesn't take the question. */
  function askIn(window: ShellWindow, prompt: Prompt, signal: AbortSignal): Promise<Answer | undefined> {
    const { page } = window
    const { promise, resolve } = Promise.withResolvers<Answer | undefined>()
    const end = (answer: Answer | undefined) => {
      clear()
      open.delete(prompt.id)
      for (const stop of stops) stop()
      signal.removeEventListener('abort', dismiss)
      resolve(answer)
    }
    const withdraw = (answer: Answer | undefined) => {
      if (!window.destroyed) page.send(events.dismiss, prompt.id)
      end(answer)
    }
    const dismiss = () => withdraw(withdrawn)
    let timer: NodeJS.Timeout | undefined
    let repeat: NodeJS.Timeout | undefined
    const clear = () => {
      clearTimeout(timer)
      clearInterval(repeat)
    }
    /**
     * Sends the question until the page takes it: the page may not listen yet, and knows by the id what it has heard
     * already.
     */
    const offer = () => {
      clear()
      timer = setTimeout(withdraw, ackMs, undefined)
      repeat = setInterval(() => page.send(events.show, prompt), repeatMs)
      page.send(events.show, prompt)
    }
    const stops = [
      window.on('closed', () => end(undefined)),
      page.on('gone', () => end(undefined)),
      page.on('committed', (_url, isSameDocument) => !isSameDocument && offer()),
    ]
    signal.addEventListener('abort', dismiss, { once: true })
    open.set(prompt.id, {
      window,
      prompt,
      settle: end,
      taken(isTaken) {
        if (!isTaken) return end(undefined)
        clear()
        if (prompt.expiresAt !== undefined) timer = setTimeout(dismiss, Math.max(0, prompt.expiresAt - Date.now()))
        if (window.minimized) window.restore()
      },
    })
    offer()
    return promise
  }

  const find = (window: ShellWindow, id: unknown) => {
    const asked = typeof id === 'string' ? open.get(id) : undefined
    return asked?.window === window ? asked : undefined
  }
  return {
    canAsk: (configId, windowId) => candidates(configId, windowId).length > 0,
    async ask(prompt, windowId, signal) {
      for (const window of candidates(prompt.configId, windowId)) {
        if (signal.aborted) return withdrawn
        const answer = window.destroyed ? undefined : await askIn(window, prompt, signal)
        if (answer !== undefined) return answer
      }
      return undefined
    },
    channels: {
      [channels.ack]: ({ window }, id, isTaken) => find(window, id)?.taken(isTaken === true),
      [channels.answer]({ window }, id, value) {
        const asked = find(window, id)
        const answer = asked && parseAnswer(value, asked.prompt)
        if (asked && answer === undefined) throw new Error('That is no answer to the question.')
        if (answer !== undefined) asked?.settle(answer)
      },
    },
  }
}
