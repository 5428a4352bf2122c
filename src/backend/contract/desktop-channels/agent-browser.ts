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
 * The browser behind the tabs that agents and people use. A window chooses the ids of its tabs, and the tabs are closed
 * with its document. In all members, `id` is the id of a tab.
 */
export interface HostAgentBrowser {
  /**
   * Opens a page that shows nothing yet, and answers its content id. The pages of a profile share their sign-ins with
   * each other, and with no other page.
   */
  openPage(profile: string): Promise<string>
  /** Gives the tab that page. Answers whether the tab has it now. */
  attach(id: string, contentId: string): Promise<boolean>
  /** Takes the page from the tab and closes it. */
  detach(id: string): Promise<void>
  /** Performs a page operation for an agent, and answers a tool answer. */
  run(id: string, operation: unknown): Promise<unknown>
  /** Takes the page elsewhere for the person, or loads or stops it, without waiting for any agent. */
  go(id: string, move: PageMove): Promise<void>
  /** From now on frames of this size are sent, each after the one before was taken. Null ends it. */
  show(id: string, size: PageSize | null): Promise<void>
  takeFrame(id: string): Promise<void>
  input(id: string, input: PageInput): Promise<void>
  /** Answers what the page asks in its state. */
  answer(id: string, answer: PageAnswer): Promise<void>
  /**
   * Answers the element that the person clicks next, or nothing when picking ends without one. Agents wait meanwhile.
   */
  pick(id: string): Promise<PickedElement | undefined>
  stopPicking(id: string): Promise<void>
  /** Answers the text that is selected in the page. */
  readSelection(id: string): Promise<string>
  onPageChanged: Hear<ToldPage>
  onPageClosed: Hear<ClosedPage>
  onFrame: Hear<{ id: string; frame: PageFrame }>
  /** Called when a page has opened another one, which waits for a tab. */
  onPageOpened: Hear<{ openerId: string; contentId: string; url: string }>
}

export interface ToldPage {
  id: string
  state: PageState
}

export interface ClosedPage {
  id: string
  /** Whether the page's whole browser has ended, and every page with it. */
  isBrowserGone: boolean
}
