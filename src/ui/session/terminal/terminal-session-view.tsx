import { late } from '#ui/foundation/start/lazy-module.tsx'
import type { TerminalSessionViewProps } from './terminal-view-props.ts'

/** Loaded on demand, because the terminal widget is large and most conversations need none. */
const ShownTerminal = late(() => import('./shown-terminal.tsx'), 'ShownTerminal')

/** Shows a terminal of the back end. Other pages may show the same one at the same time. */
export const TerminalSessionView = (props: TerminalSessionViewProps) => (
  <ShownTerminal key={props.terminalId} {...props} />
)
