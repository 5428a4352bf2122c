/*
 * Shows the agent's thoughts as a collapsible section built on Tool. Reasoning decides whether the
 * section is open and shares that through a context with its trigger, which words the state, and
 * its content, which isn't drawn again while closed. A click travels from Tool through setIsOpen
 * to the own state, and from there to the caller.
 */
import { Brain } from 'lucide-react'
import { createContext, memo, use, useMemo, useState, type ComponentProps, type ReactNode } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { CollapsibleContent } from '#ui/components/primitives/collapsible/collapsible.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './reasoning.module.css'
import { Tool, ToolTrigger } from './tool.tsx'

interface ReasoningState {
  isStreaming: boolean
  isOpen: boolean
  setIsOpen: (open: boolean) => void
  /** The duration in seconds. */
  duration: number | undefined
}

const ReasoningContext = createContext<ReasoningState | null>(null)

function useReasoning(): ReasoningState {
  const state = use(ReasoningContext)
  if (!state) throw new Error('The parts of a Reasoning stand in it')
  return state
}

/**
 * There is no defaultOpen, because isStreaming decides how the section starts.
 */
interface ReasoningProps extends Omit<ComponentProps<typeof Tool>, 'defaultOpen'> {
  isStreaming?: boolean
  duration?: number
}

/** Shows the agent's thoughts. It opens when the agent begins to think, unless the person has opened or closed it. */
export function Reasoning({ isStreaming = false, open, duration, onOpenChange, ...props }: ReasoningProps) {
  const [ownOpen, setOwnOpen] = useState(isStreaming)
  const [wasStreaming, setWasStreaming] = useState(isStreaming)
  // Compared while rendering instead of in an effect, so the section is already open when the new
  // thought is first painted. Only the change to thinking opens it; the end of a thought leaves it
  // as it is.
  if (wasStreaming !== isStreaming) {
    setWasStreaming(isStreaming)
    if (isStreaming) setOwnOpen(true)
  }
  // The caller's value wins, even when it is false. The own state is still kept up to date
  // underneath.
  const isOpen = open ?? ownOpen
  // A caller that passes a new onOpenChange with each render gets a new state each time, and with
  // it a new render of the parts.
  const state = useMemo<ReasoningState>(() => {
    const setIsOpen = (next: boolean) => {
      setOwnOpen(next)
      onOpenChange?.(next)
    }
    return { isStreaming, isOpen, setIsOpen, duration }
  }, [isStreaming, isOpen, duration, onOpenChange])
  return (
    <ReasoningContext value={state}>
      <Tool data-slot="reasoning" {...props} open={isOpen} onOpenChange={state.setIsOpen} />
    </ReasoningContext>
  )
}

interface ReasoningTriggerProps extends Omit<ComponentProps<typeof ToolTrigger>, 'children'> {
  /**
   * Null or undefined as the result brings back the usual message.
   */
  getThinkingMessage?: (isStreaming: boolean, duration: number | undefined) => ReactNode
}

export function ReasoningTrigger({ getThinkingMessage, ...props }: ReasoningTriggerProps) {
  const t = useTranslation()
  const { isStreaming, duration } = useReasoning()
  const usualMessage = () => {
    if (isStreaming) return t('aiElements.reasoning.thinking')
    // Both 0 and undefined give the plain label, so it never says that a thought took 0 seconds.
    return duration ? t('aiElements.reasoning.thoughtFor', { seconds: duration }) : t('aiElements.reasoning.label')
  }
  return (
    <ToolTrigger data-slot="reasoning-trigger" {...props}>
      <Brain aria-hidden className={iconClass(undefined, isStreaming ? styles.thinking : styles.icon)} />
      <span className={styles.line}>{getThinkingMessage?.(isStreaming, duration) ?? usualMessage()}</span>
    </ToolTrigger>
  )
}

/**
 * Reads the context out here and passes isOpen down as a prop, because the memo below can compare
 * only props. It looks at the next value: the render that closes the section is skipped already,
 * so the old words stay, and the one that opens it draws the latest.
 */
export const ReasoningContent = ({ className, children, ...props }: ComponentProps<typeof CollapsibleContent>) => (
  <CollapsibleContent data-slot="reasoning-content" {...props}>
    <DrawnWhileOpen isOpen={useReasoning().isOpen}>
      <div className={mergeClassNames(styles.content, className)}>{children}</div>
    </DrawnWhileOpen>
  </CollapsibleContent>
)

/** Doesn't render while the section is closed: drawing a long thought again with each word would slow the page down. */
const DrawnWhileOpen = memo(
  ({ children }: { isOpen: boolean; children: ReactNode }) => children,
  (_before, { isOpen }) => !isOpen,
)
