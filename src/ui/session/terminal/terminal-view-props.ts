import type { Terminal } from '@xterm/xterm'
import type { ReactNode, Ref } from 'react'
import type { TerminalPasteHandlers } from './widget/paste.ts'

export interface TerminalSessionViewProps {
  terminalId: string
  /** The program has ended; its output can still be read. */
  exited: boolean
  /** The person works in this terminal. */
  active: boolean
  /** The view is folded up to a narrow strip. */
  collapsed?: boolean
  /** The terminal's name for screen readers. */
  label?: string
  /** The folder to which paths in the output are relative. */
  cwd: string | undefined
  /** The repository to which references such as `#12` belong. */
  repoId: string | undefined
  /** The task whose linked pull requests and issues references such as `#12` can mean. */
  taskId?: string
  /** Take the focus when the terminal is first shown. */
  autoFocus?: boolean
  /** Each new number makes the terminal take the focus. */
  focusRequest?: number
  /** Handlers that get a paste before the terminal does. */
  paste?: TerminalPasteHandlers
  /** The id of the session whose program runs in the terminal. */
  sessionId?: string
  /** Called when the program has drawn something for the first time. */
  onDrawn?: () => void
  handle?: Ref<TerminalViewHandle>
  /** Drawn over the terminal, such as a panel while its program starts. */
  children?: ReactNode
}

/** What the surrounding view can do with a terminal. */
export interface TerminalViewHandle {
  /** Focuses the terminal. Unless `isAsked`, that happens only when nothing else needs the focus. */
  focus(isAsked: boolean): void
  /** Types text as if the person did. */
  type(text: string): void
  selection(): string
  /** The widget, for code that reads its lines. */
  terminal(): Terminal | null
}
