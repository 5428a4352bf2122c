import type { ReactElement } from 'react'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import styles from './actions.module.css'

/** Shows what an action tells its agent. */
export const PromptTooltip = ({ prompt, children }: { prompt: string; children: ReactElement }) => (
  <Tooltip>
    <TooltipTrigger asChild>{children}</TooltipTrigger>
    <TooltipContent side="right" size="card" className={styles.prompt}>
      {prompt}
    </TooltipContent>
  </Tooltip>
)
