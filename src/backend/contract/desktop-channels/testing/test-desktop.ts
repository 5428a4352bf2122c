/*
 * Stands in for the channels between a desktop program and its pages, all within one process. Code
 * under test registers handlers and listeners on `channels`; a test opens pages and calls these
 * with `invoke`, `invokeSync` or `post`. What is sent to a page is collected in `heard`.
 * Arguments, results and messages are cloned, so neither side sees later changes to the other's
 * objects.
 */
import type { ChannelHandler, ChannelPage, ShellChannels } from '../shell-channels.ts'

/** A page whose messages are copied on the way, as between the processes of a desktop program. */
export interface TestPage extends ChannelPage {
  readonly window: { remote: boolean }
  /** The messages that the page received, in order. */
  readonly heard: [channel: string, ...args: unknown[]][]
  /**
   * Set by the test to play a page that falls behind; nothing here counts it.
   */
  unreadUnits: number
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  invokeSync(channel: string): unknown
  post(channel: string, ...args: unknown[]): void
  close(): void
}

/** The channels of a desktop program without a screen, for tests. */
export function createTestDesktop() {
  const handlers = new Map<string, ChannelHandler<TestPage>>()
  const listeners = new Map<string, (sender: TestPage, ...args: unknown[]) => void>()
  let pageCount = 0

  const channels: ShellChannels<TestPage> = {
    handle: (channel, handler) => void handlers.set(channel, handler),
    handleSync: (channel, handler) => void handlers.set(channel, handler),
    on(channel, listener) {
      listeners.set(channel, listener)
      return () => void listeners.delete(channel)
    },
    remove: (channel) => void handlers.delete(channel),
  }

  function openPage({ remote = false } = {}): TestPage {
    const closing = new Set<() => void>()
    let destroyed = false
    const call = (channel: string, args: unknown[]) => {
      const handler = handlers.get(channel)
      // `invoke` is async and turns this into a rejection, whereas `invokeSync` throws it
      // directly.
      if (!handler) throw new Error(`nothing answers ${channel}`)
      return handler(page, ...structuredClone(args))
    }
    const page: TestPage = {
      id: ++pageCount,
      // A getter, so that code holding the page sees it close. A plain property would keep the
      // value from when the page was opened.
      get destroyed() {
        return destroyed
      },
      window: { remote },
      heard: [],
      unreadUnits: 0,
      send: (...message) => void page.heard.push(structuredClone(message)),
      // The event's name is ignored: whatever is registered here runs on `close`.
      on(_event, listener) {
        closing.add(listener)
        return () => void closing.delete(listener)
      },
      invoke: async (channel, ...args) => structuredClone(await call(channel, args)),
      invokeSync: (channel) => structuredClone(call(channel, [])),
      post: (channel, ...args) => listeners.get(channel)?.(page, ...structuredClone(args)),
      close() {
        // Set before the listeners run, so that they already find the page destroyed and can't
        // send to it as if it were open.
        destroyed = true
        for (const listener of closing) listener()
      },
    }
    return page
  }

  return { channels, openPage, isRemote: (window: TestPage['window']) => window.remote }
}
