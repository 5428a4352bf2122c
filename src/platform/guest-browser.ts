import type { Viewport } from '#common/browser/operations.ts'
import type {
  PageAnswer,
  PageFrame,
  PageInput,
  PageMove,
  PageSize,
  PageState,
  PickedElement,
} from '#common/browser/pages.ts'

/**
 * The browser of the browser pane. It shows strangers' pages, so it is a process of its own, has no windows, and shares nothing
 * with Orvane's pages. Each profile is a browser of its own: whoever signs in there changes no page of another one. It starts
 * with its first page.
 */
export interface GuestBrowser {
  openPage(url: string, profile: string): Promise<GuestPage>
  findPage(contentId: string): GuestPage | undefined
  /** Ends the browser and all its pages. */
  close(): Promise<void>
}

export interface GuestPageEvents {
  'dom-ready': []
  /** The page has loaded or failed to. */
  'stopped-loading': []
  /** The main frame holds a new document. */
  navigated: []
  /** Something in its state is different. */
  changed: []
  crashed: []
  /** `withBrowser`: the whole browser has ended. */
  destroyed: [withBrowser: boolean]
  /** The page has opened another, which lives until somebody closes it. */
  'window-opened': [page: GuestPage, kind: 'popup' | 'tab']
}

export interface GuestPage {
  /** The id of its DevTools target. */
  contentId: string
  userAgent: string
  isDestroyed(): boolean
  isCrashed(): boolean
  isLoading(): boolean
  state(): PageState
  /** A person sees it now, and answers what it asks. */
  isViewed(): boolean
  on<Name extends keyof GuestPageEvents>(name: Name, listener: (...args: GuestPageEvents[Name]) => void): () => void
  reload(): Promise<void>
  stop(): Promise<void>
  /** Ends the script that keeps the page from answering, if there is one. */
  interruptScript(): Promise<void>
  /** Resolves when the server has answered. Fails where none does. */
  go(move: PageMove): Promise<void>
  /** Gives the page another viewport than that of its window, until it is null again. */
  emulate(viewport: Viewport | null): Promise<void>
  /** Shows the page to a person, in that size. */
  openView(size: PageSize, viewer: GuestViewer): Promise<GuestView>
  /** The next frame that the page paints, as a PNG in base64. */
  capture(signal: AbortSignal): Promise<string>
  /** Fails while another client holds the page's debugger. */
  attachDebugger(client: DebuggerClient): Promise<GuestDebugger>
  close(): Promise<void>
}

/** The person who sees a page. */
export interface GuestViewer {
  /** Shows a picture. Who got it says so by `frameTaken`, or no further ones come. */
  onFrame: (frame: PageFrame) => void
  /** Asks for the files of a field of the page. Answers paths of this machine; none leave the field as it is. */
  chooseFiles: (isMultiple: boolean) => Promise<string[]>
}

export interface GuestView {
  resize(size: PageSize): void
  /** Passes on what the person does, in the order of the calls. */
  input(input: PageInput): void
  frameTaken(): void
  readSelection(): Promise<string>
  answer(answer: PageAnswer): void
  /** The element that the person clicks next. Fails when the signal ends it. */
  pick(signal: AbortSignal): Promise<PickedElement>
  close(): void
}

/** A `sessionId` is that of a frame or worker of the page that runs in another process. */
export interface DebuggerClient {
  onMessage(method: string, params: unknown, sessionId: string | undefined): void
  onDetach(): void
}

export interface GuestDebugger {
  send<Result = unknown>(method: string, params?: object, sessionId?: string): Promise<Result>
  detach(): void
}
