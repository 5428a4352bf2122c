import { ResidencyFallback, trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import type { TerminalSessionViewProps } from './terminal-view-props.ts'

/** Most conversations need no terminal, and its widget is large. */
const ShownTerminal = trackLazyResidency(() => import('./shown-terminal.tsx'), 'ShownTerminal')

/** Shows a terminal of the back end, which other pages may show at the same time. */
export const TerminalSessionView = (props: TerminalSessionViewProps) => (
  <ResidencyFallback fallback={null}>
    <ShownTerminal key={props.terminalId} {...props} />
  </ResidencyFallback>
)
