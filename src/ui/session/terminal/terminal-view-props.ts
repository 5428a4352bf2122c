export interface TerminalSessionViewProps {
  terminalId: string
  /** The program has ended; its screen stays readable. */
  exited: boolean
  /** The terminal is the one that the person works in. */
  active: boolean
  /** Only a strip of the view is there. */
  collapsed?: boolean
  /** Where file names in the output begin. */
  cwd: string | undefined
  /** Of the repository whose pull requests and issues `#12` means. */
  repoId: string | undefined
  autoFocus?: boolean
}
