/**
 * The page stands still until it is answered. A `download` and a `login` only tell why nothing came: the file was refused,
 * and the server wants a name and a password.
 */
export interface PageDialog {
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload' | 'download' | 'login'
  /** The dialog's text; for a download, the name of the file. */
  message: string
  /** The text that a prompt begins with. */
  defaultText: string
}

/** An address as it is shown, also to agents: the name and password that a person may have put into it are theirs. */
export function hideLogin(address: string): string {
  const url = URL.parse(address)
  if (!url?.username && !url?.password) return address
  url.username = url.password = ''
  return url.href
}

/** A list that its browser would open in a window of its own, which nobody sees. */
export interface PageChoice {
  /** Where the field lies, in the size of the frames. */
  box: { x: number; y: number; width: number; height: number }
  options: { label: string; group: string; isDisabled: boolean }[]
  selected: number
}

/** Null leaves the list as it is. */
export type PageAnswer = { accept: boolean; text?: string } | { choice: number | null }

/** What a page of the embedded browser tells of itself. */
export interface PageState {
  url: string
  title: string
  loading: boolean
  /** How many documents the page's main frame has held. */
  documents: number
  canGoBack: boolean
  canGoForward: boolean
  crashed: boolean
  dialog: PageDialog | null
  choice: PageChoice | null
}

/** A picture of a page as it is now. */
export interface PageFrame {
  /** A JPEG in base64, with more pixels on a fine screen. */
  data: string
  /** The size of the page on the screen. The places of input are in it. */
  width: number
  height: number
}

/** Alt 1, Control 2, Meta 4, Shift 8. */
type Modifiers = number

/** What a person does in a page that they see in the pane. */
export type PageInput =
  | {
      type: 'mousePressed' | 'mouseReleased' | 'mouseMoved'
      x: number
      y: number
      button: 'none' | 'left' | 'middle' | 'right' | 'back' | 'forward'
      /** The sum of all buttons that are down, as a mouse event has it. */
      buttons: number
      clickCount: number
      modifiers: Modifiers
    }
  | { type: 'mouseWheel'; x: number; y: number; deltaX: number; deltaY: number; modifiers: Modifiers }
  | {
      type: 'keyDown' | 'keyUp'
      key: string
      code: string
      windowsVirtualKeyCode: number
      location: number
      autoRepeat: boolean
      modifiers: Modifiers
      /** What the key types. */
      text?: string
      /** What the key does to the text at the focus, by the browser's names. */
      commands?: string[]
    }
  | { type: 'text'; text: string }

/** Where a person takes a page. */
export type PageMove = { url: string } | { action: 'back' | 'forward' | 'reload' | 'stop' }

export interface PageSize {
  width: number
  height: number
}

/** What a person has pointed at in a page. All of it comes from that page. */
export interface PageElement {
  url: string
  selector: string
  /** The page's own components around it, the outermost first. */
  components: readonly string[]
  /** Where the element stands in the page's source. */
  source: string | null
  text: string
  name: string
  displayName: string
}

export interface PickedElement {
  element: PageElement
  /** Where the element lies, in the size of the frames. Null for what has no place. */
  box: { x: number; y: number; width: number; height: number } | null
  /** A PNG in base64. */
  picture: string | null
}
