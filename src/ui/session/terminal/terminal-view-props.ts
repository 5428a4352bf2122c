import type { Terminal } from '@xterm/xterm'
import type { ReactNode, Ref } from 'react'
import type { TerminalPasteHandlers } from './widget/paste.ts'

export interface TerminalSessionViewProps {
  terminalId: string
  /** The program has ended; its screen stays readable. */
  exited: boolean
  /** The terminal is the one that the person works in. */
  active: boolean
  /** Only a strip of the view is there. */
  collapsed?: boolean
  /** What assistive technology calls the terminal. */
  label?: string
  /** Where file names in the output begin. */
  cwd: string | undefined
  /** Of the repository whose pull requests and issues `#12` means. */
  repoId: string | undefined
  /** The task whose linked pull requests and issues `#12` may mean. */
  taskId?: string
  /** Takes the focus when it is first shown. */
  autoFocus?: boolean
  /** Each new number asks for the focus. */
  focusRequest?: number
  /** Handlers that may take a paste before the terminal does. */
  paste?: TerminalPasteHandlers
  /** The session whose program this is. */
  sessionId?: string
  /** The program has drawn something, which may take it a while. */
  onDrawn?: () => void
  handle?: Ref<TerminalViewHandle>
  /** Stands above the terminal, such as a panel while its program starts. */
  children?: ReactNode
}

/** What the place around a terminal can do with it. */
export interface TerminalViewHandle {
  /** `isAsked`: the person wants it, and nothing else has a better claim. */
  focus(isAsked: boolean): void
  /** Types text as if the person did. */
  type(text: string): void
  selection(): string
  /** The widget itself, for what reads its lines. */
  terminal(): Terminal | null
}
