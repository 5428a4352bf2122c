import * as Toolkit from '@radix-ui/react-collapsible'
import { createContext, use, useCallback, useId, useMemo, useState, type ComponentProps } from 'react'
import { mergeClassNames } from '../class-names.ts'
import styles from './collapsible.module.css'

interface CollapsibleState {
  isOpen: boolean
  contentId: string
  /** The section has been open at least once, so its content is worth keeping. */
  everOpen: boolean
  /** The content is on its way to open or closed. */
  toggling: boolean
  /** Called by the content when it has arrived. */
  settle: () => void
}

const CollapsibleContext = createContext<CollapsibleState>({
  isOpen: true,
  contentId: '',
  everOpen: true,
  toggling: false,
  settle: () => {},
})
export const useCollapsible = () => use(CollapsibleContext)

export function Collapsible({
  open,
  defaultOpen = false,
  onOpenChange,
  ...props
}: ComponentProps<typeof Toolkit.Root>) {
  const [ownOpen, setOwnOpen] = useState(defaultOpen)
  const isOpen = open ?? ownOpen
  const [seen, setSeen] = useState({ isOpen, everOpen: isOpen, toggling: false })
  if (seen.isOpen !== isOpen) setSeen({ isOpen, everOpen: true, toggling: true })

  const settle = useCallback(() => setSeen((current) => ({ ...current, toggling: false })), [])
  const { everOpen, toggling } = seen
  const contentId = useId()
  const state = useMemo(
    () => ({ isOpen, contentId, everOpen, toggling, settle }),
    [isOpen, contentId, everOpen, toggling, settle],
  )
  return (
    <CollapsibleContext value={state}>
      <Toolkit.Root
        data-slot="collapsible"
        {...props}
        open={isOpen}
        onOpenChange={(next) => {
          setOwnOpen(next)
          onOpenChange?.(next)
        }}
      />
    </CollapsibleContext>
  )
}

export function CollapsibleTrigger(props: ComponentProps<typeof Toolkit.Trigger>) {
  const { isOpen, contentId } = useCollapsible()
  return <Toolkit.Trigger {...props} aria-controls={isOpen ? contentId : undefined} />
}

/**
 * Slides open and shut. It is drawn when first opened, and keeps its state from then on. The toolkit's own content would
 * measure itself, and a conversation has hundreds.
 */
export function CollapsibleContent({ className, children, ...props }: ComponentProps<'div'>) {
  const { isOpen, contentId, everOpen, settle } = useCollapsible()
  return (
    <div
      {...props}
      id={contentId}
      data-state={isOpen ? 'open' : 'closed'}
      className={mergeClassNames(styles.content, className)}
    >
      <div
        className={styles.slide}
        onTransitionEnd={(event) => {
          if (event.target === event.currentTarget) settle()
        }}
      >
        <div className={styles.clip}>{everOpen && children}</div>
      </div>
    </div>
  )
}
