import { late } from '#ui/foundation/start/lazy-module.tsx'
import type { TerminalSessionViewProps } from './terminal-view-props.ts'

/** Most conversations need no terminal, and its widget is large. */
const ShownTerminal = late(() => import('./shown-terminal.tsx'), 'ShownTerminal')

/** Shows a terminal of the back end, which other pages may show at the same time. */
export const TerminalSessionView = (props: TerminalSessionViewProps) => (
  <ShownTerminal key={props.terminalId} {...props} />
)
