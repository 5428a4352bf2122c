import { useComposedRefs } from '@radix-ui/react-compose-refs'
import { ChevronLeft } from 'lucide-react'
import { createContext, use, type ComponentProps, type CSSProperties } from 'react'
import { createPortal } from 'react-dom'
import { IconButton, type IconButtonProps } from '../primitives/button/icon-button.tsx'
import { mergeClassNames } from '../primitives/class-names.ts'
import { useHeaderIconSlot } from './header-icon-slot.ts'
import styles from './page-header.module.css'

/** A frame around pages provides it; the headers in there know how they are placed, and the frame knows them. */
export interface HeaderHost {
  edgeAbove: boolean
  /** Hears of the header's element, and of its end. */
  attach?: (header: HTMLElement | null) => void
}

export const HeaderHostContext = createContext<HeaderHost | null>(null)

const IsHostedContext = createContext(false)

export interface PageHeaderProps extends ComponentProps<'header'> {
  /** Stays at the top while the page scrolls. */
  sticky?: boolean
  divider?: boolean | 'subtle'
  /** Whether the header touches the window's edge, or a frame's. */
  edgeAbove?: boolean
}

/** Least height, and the space above and below, in units of `--spacing`. */
const densities = {
  edge: { divided: [11, 1.5, 1.5], open: [10, 1.5, 0.5] },
  inner: { divided: [8.5, 0, 1.5], open: [7.5, 0, 0.5] },
} as const

/** The row that a page or pane opens with: `PageHeaderIcon`, `PageTitle` and its actions. */
export function PageHeader({
  sticky = false,
  divider = true,
  edgeAbove,
  className,
  style,
  ref,
  ...props
}: PageHeaderProps) {
  const host = use(HeaderHostContext)
  const isAtEdge = edgeAbove ?? host?.edgeAbove ?? false
  const [height, above, below] = densities[isAtEdge ? 'edge' : 'inner'][divider ? 'divided' : 'open']
  const density = { '--header-height': height, '--header-above': above, '--header-below': below } as CSSProperties
  return (
    <IsHostedContext value={host !== null}>
      <header
        data-slot="page-header"
        {...props}
        ref={useComposedRefs(ref, host?.attach)}
        style={{ ...density, ...style }}
        className={mergeClassNames(
          styles.header,
          sticky && styles.sticky,
          divider && styles[divider === 'subtle' ? 'subtle' : 'strong'],
          className,
        )}
      />
    </IsHostedContext>
  )
}

export function PageHeaderIcon({ className, ...props }: Omit<IconButtonProps, 'children'>) {
  const slot = useHeaderIconSlot(use(IsHostedContext))
  const button = (
    <IconButton {...props} className={mergeClassNames(styles.back, className)}>
      <ChevronLeft aria-hidden strokeWidth={1.5} className={styles.backGlyph} />
    </IconButton>
  )
  return slot ? createPortal(button, slot) : button
}

export const PageTitle = ({ className, children, ...props }: ComponentProps<'h1'>) => (
  <h1 data-slot="page-title" {...props} className={mergeClassNames(styles.title, className)}>
    {children}
  </h1>
)
