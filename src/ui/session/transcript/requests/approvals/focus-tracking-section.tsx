import type { ReactNode, Ref } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import styles from './approvals.module.css'

interface FocusTrackingSectionProps {
  label: string
  sectionRef?: Ref<HTMLElement>
  /** Called when the focus enters the section, and when it leaves. */
  onFocusWithin: (isWithin: boolean) => void
  className?: string
  children: ReactNode
}

/** A section that reports whether the focus is in it, so that changes can wait while somebody uses it. */
export const FocusTrackingSection = ({
  label,
  sectionRef,
  onFocusWithin,
  className,
  children,
}: FocusTrackingSectionProps) => (
  // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- it only watches
  <section
    ref={sectionRef}
    aria-label={label}
    tabIndex={-1}
    className={mergeClassNames(styles.section, className)}
    onFocus={() => onFocusWithin(true)}
    onPointerDown={() => onFocusWithin(true)}
    onBlur={({ currentTarget, relatedTarget }) => {
      if (relatedTarget && !currentTarget.contains(relatedTarget)) onFocusWithin(false)
    }}
  >
    {children}
  </section>
)
