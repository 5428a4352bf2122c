import type { CloneText } from './clone-text.ts'

/** What a bridge script can use of the main process, and how it gives the page its share of it. */
export interface BridgeSide {
  /** Texts that the main process gave this window when it created it. */
  readonly startArgs: readonly string[]
  /** Makes `api` a global of the page, which the page cannot replace. */
  expose(name: string, api: unknown): void
  /** Rejects with the message of the error that the handler threw. */
  invoke: (channel: string, ...args: unknown[]) => Promise<unknown>
  /** The page stands still until the answer is there. @uncalled */
  sendSync(channel: string, ...args: unknown[]): unknown
  send: (channel: string, ...args: unknown[]) => void
  on: (channel: string, listener: (...args: unknown[]) => void) => () => void
  /** What the main process preset for this document under that name. */
  preset(name: string): unknown
  /** The path of a file that the person dropped or chose; nothing for a file that the page made itself. */
  pathForFile(file: File): Promise<string | null>
}

/** What the main process tells a document before it begins. */
export interface PageSetup {
  startArgs: readonly string[]
  /** Written with `CloneText`. */
  presets: Record<string, string>
  keys: readonly CaughtKeyPattern[] | 'all'
  /** Keys to catch only when the page leaves them alone. */
  leftKeys: readonly CaughtKeyPattern[]
}

export interface CaughtKeyPattern {
  key?: string
  code?: string
  control?: boolean
  meta?: boolean
  alt?: boolean
  shift?: boolean
}

/** Messages of a page, in the order in which they were sent. `shell` messages are the shell's own. */
export type MessageFromPage = [kind: 'send' | 'invoke' | 'sync' | 'shell', id: number, channel: string, args: unknown[]]

export type MessageToPage =
  | ['send', channel: string, args: unknown[]]
  | ['reply', id: number, succeeded: boolean, value: unknown]
  | ['shell', name: string, value: unknown]

/** The shell's own road to and from a page. */
export interface ShellSide {
  readonly setup: PageSetup
  tell: (name: string, value?: unknown) => void
  on: (name: string, listener: (value: unknown) => void) => void
}

/** Names under which a page and the main process find each other. */
export const pageNames = {
  /** Made by the browser; takes a text to the main process. */
  call: '__orvaneCall',
  /** Made by the page; takes texts from the main process. */
  hear: '__orvaneHear',
  /** A synchronous message waits for its answer here, on whatever origin the page has. */
  answers: '/.orvane/answers/',
} as const

export interface PageReceiver {
  (messages: string): void
  file(id: number): File | undefined
  change(setup: PageSetup): void
}

/**
 * Joins a new document to the main process. Answers nothing in frames, which have no bridge.
 * Goes to pages as text (see `page-script.ts`), so it uses nothing but its arguments and what every page has.
 */
export function connectPage(
  clone: CloneText,
  names: typeof pageNames,
  setup: PageSetup,
): { bridge: BridgeSide; shell: ShellSide } | null {
  const globals = globalThis as unknown as Record<string, unknown>
  if (window.top !== window) return null
  const earlier = globals[names.hear] as PageReceiver | undefined
  if (earlier) {
    // The main process changed the setup just when this document began, so it got both.
    earlier.change(setup)
    return null
  }

  const call = globals[names.call] as (text: string) => void
  const pending = new Map<number, { resolve(value: unknown): void; reject(reason: unknown): void }>()
  const files = new Map<number, File>()
  const listeners = { send: new Map<string, Set<Listener>>(), shell: new Map<string, Set<Listener>>() }
  type Listener = (...args: unknown[]) => void
  let lastId = 0

  const post = (...message: MessageFromPage) => call(clone.write(message))
  const ask = (kind: 'invoke' | 'shell', channel: string, args: unknown[]) =>
    new Promise((resolve, reject) => {
      const id = ++lastId
      post(kind, id, channel, args)
      pending.set(id, { resolve, reject })
    })
  const listen = (kind: 'send' | 'shell', channel: string, listener: Listener) => {
    const known = listeners[kind].get(channel) ?? new Set()
    listeners[kind].set(channel, known.add(listener))
    return () => void known.delete(listener)
  }
  const emit = (kind: 'send' | 'shell', channel: string, args: unknown[]) => {
    for (const listener of listeners[kind].get(channel) ?? []) {
      try {
        listener(...args)
      } catch (err) {
        // One listener must not keep the messages behind this one from the others.
        reportError(err)
      }
    }
  }

  const hear = (text: string) => {
    for (const message of clone.read(text) as MessageToPage[]) {
      if (message[0] === 'reply') {
        const [, id, succeeded, value] = message
        pending.get(id)?.[succeeded ? 'resolve' : 'reject'](value)
        pending.delete(id)
      } else {
        const [kind, channel, value] = message
        emit(kind, channel, kind === 'send' ? value : [value])
      }
    }
  }
  const receiver: PageReceiver = Object.assign(hear, {
    file: (id: number) => files.get(id),
    change: (next: PageSetup) => void Object.assign(setup, next),
  })
  Object.defineProperty(globals, names.hear, { value: receiver })

  return {
    bridge: {
      startArgs: setup.startArgs,
      expose: (name, api) => void Object.defineProperty(globals, name, { value: api, enumerable: true }),
      invoke: (channel, ...args) => ask('invoke', channel, args),
      send: (channel, ...args) => post('send', 0, channel, args),
      sendSync(channel, ...args) {
        const id = ++lastId
        post('sync', id, channel, args)
        const request = new XMLHttpRequest()
        request.open('GET', `${location.origin}${names.answers}${id}`, false)
        request.send()
        const [succeeded, value] = clone.read(request.responseText) as [boolean, unknown]
        if (!succeeded) throw value
        return value
      },
      on: (channel, listener) => listen('send', channel, listener),
      preset: (name) => (Object.hasOwn(setup.presets, name) ? clone.read(setup.presets[name]!) : undefined),
      async pathForFile(file) {
        const id = ++lastId
        files.set(id, file)
        try {
          return (await ask('shell', 'file', [id])) as string | null
        } finally {
          files.delete(id)
        }
      },
    },
    shell: {
      setup,
      tell: (name, value) => post('shell', 0, name, [value]),
      on: (name, listener) => void listen('shell', name, listener),
    },
  }
}
