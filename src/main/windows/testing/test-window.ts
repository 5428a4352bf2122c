import { createPreventableEvent, Events } from '#platform/events.ts'
import type { Page, PageEvents } from '#platform/page.ts'
import type { CloseHold, ShellWindow, WindowEvents } from '#platform/window.ts'

/** A window without a screen, for rules that only look at windows. Its state can be set, and its events made. */
export interface TestWindow extends ShellWindow {
  destroyed: boolean
  focused: boolean
  page: TestPage
  events: Events<WindowEvents>
  /** What was done to the window and its page, in order. */
  done: string[]
  /** What the person's close does; answers whether the window went. */
  tryClose(): boolean
}

export interface TestPage extends Page {
  url: string
  loading: boolean
  crashed: boolean
  events: Events<PageEvents>
  /** Each message with its channel in front. */
  sent: unknown[][]
}

let lastId = 0

export function createTestWindow(given: Partial<Omit<TestWindow, 'page'>> & { page?: Partial<TestPage> } = {}) {
  const events = new Events<WindowEvents>()
  const pageEvents = new Events<PageEvents>()
  const done: string[] = []
  const note = (what: string) => () => void done.push(what)
  const sent: unknown[][] = []
  const id = ++lastId
  const window = {
    id,
    destroyed: false,
    title: '',
    focused: false,
    visible: true,
    minimized: false,
    maximized: false,
    fullScreen: false,
    opened: Promise.resolve(),
    events,
    done,
    on: (name: never, listener: never) => events.on(name, listener),
    show: note('show'),
    focus: note('focus'),
    holdClose: (hold: CloseHold) => void done.push(`hold ${hold}`),
    close: () => void window.tryClose(),
    destroy() {
      if (window.destroyed) return
      window.destroyed = true
      events.emit('closed')
    },
    tryClose() {
      const event = createPreventableEvent()
      events.emit('close', event)
      if (!event.defaultPrevented) window.destroy()
      return window.destroyed
    },
    ...given,
    page: {
      id,
      url: 'http://orvane.localhost/index.html#/',
      loading: false,
      crashed: false,
      events: pageEvents,
      sent,
      send: (...message: unknown[]) => void sent.push(message),
      on: (name: never, listener: never) => pageEvents.on(name, listener),
      insertCss: async () => 'key',
      removeCss: async () => void done.push('thawed'),
      ...given.page,
    },
  } as unknown as TestWindow
  Object.assign(window.page, { window })
  return window
}
