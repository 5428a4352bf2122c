import type { ReactNode, Ref } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useReducedMotion } from '#ui/components/primitives/use-reduced-motion.ts'
import { SkyField, type SkyFieldProps } from '#ui/foundation/start/sky-field.tsx'
import styles from './sky.module.css'

interface SkyBackdropProps extends SkyFieldProps {
  /** In the colour of what wants attention. */
  warm?: boolean
  reducedMotion?: boolean
  className?: string | undefined
  ref?: Ref<HTMLDivElement>
  children?: ReactNode
}

/** The sky behind a part of a page, such as a dialog's head. */
export function SkyBackdrop(props: SkyBackdropProps) {
  const { warm = false, outerOrbit = true, reducedMotion, className, ref, children, ...field } = props
  const isStill = useReducedMotion(reducedMotion)
  return (
    <div
      ref={ref}
      className={mergeClassNames(
        'sky-backdrop',
        warm && 'sky-warm',
        !isStill && 'sky-live',
        styles.backdrop,
        className,
      )}
    >
      <SkyField {...field} outerOrbit={outerOrbit} />
      {children}
    </div>
  )
}

/** One ring and its glow, around whatever stands in the same place. */
export const SkyHeroOrbit = ({ className }: { className?: string }) => (
  <>
    <div aria-hidden className="sky-orbit-glow-hero" />
    <div aria-hidden className={mergeClassNames('sky-orbit sky-orbit-hero', className)}>
      <svg viewBox="0 0 880 300" preserveAspectRatio="none">
        <ellipse cx="440" cy="150" rx="439" ry="149" className="sky-orbit-ring" />
      </svg>
      <span className="sky-orbit-point" />
    </div>
  </>
)
