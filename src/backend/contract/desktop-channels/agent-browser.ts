import type {
  PageAnswer,
  PageFrame,
  PageInput,
  PageMove,
  PageSize,
  PageState,
  PickedElement,
} from '#common/browser/pages.ts'

type Hear<Told> = (listener: (told: Told) => void) => () => void

/**
 * The browser behind the tabs that agents and people use. A window names its tabs, and they go with its document. `id` is
 * a tab's.
 */
export interface HostAgentBrowser {
  /** Answers the content id of a new page, which shows nothing yet. The pages of a profile share their sign-ins, and no others. */
  openPage(profile: string): Promise<string>
  /** True when the tab has that page now. */
  attach(id: string, contentId: string): Promise<boolean>
  /** Its page closes. */
  detach(id: string): Promise<void>
  /** For agents: performs a page operation and answers a tool answer. */
  run(id: string, operation: unknown): Promise<unknown>
  /** For the person, who waits for no agent. */
  go(id: string, move: PageMove): Promise<void>
  /** From now on frames of that size come, each after the one before was taken. Null ends it. */
  show(id: string, size: PageSize | null): Promise<void>
  takeFrame(id: string): Promise<void>
  input(id: string, input: PageInput): Promise<void>
  /** What the page asks in its state. */
  answer(id: string, answer: PageAnswer): Promise<void>
  /** The element that the person clicks next; nothing when picking is over without one. Agents wait meanwhile. */
  pick(id: string): Promise<PickedElement | undefined>
  stopPicking(id: string): Promise<void>
  /** The text that is selected in the page. */
  readSelection(id: string): Promise<string>
  onPageChanged: Hear<ToldPage>
  onPageClosed: Hear<ClosedPage>
  onFrame: Hear<{ id: string; frame: PageFrame }>
  /** A page has opened another, which waits for a tab. */
  onPageOpened: Hear<{ openerId: string; contentId: string; url: string }>
}

export interface ToldPage {
  id: string
  state: PageState
}

export interface ClosedPage {
  id: string
  /** The page's browser has ended, and every page with it. */
  isBrowserGone: boolean
}
