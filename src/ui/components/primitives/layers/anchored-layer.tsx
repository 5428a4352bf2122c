import { createPortal } from 'react-dom'
import { mergeClassNames } from '../class-names.ts'
import { FieldControlContext, layerCollisionPadding, useLayerContainer } from './layer-contexts.ts'
import styles from './layers.module.css'
import { PopperArrow, PopperContent, type PopperContentProps } from './popper.ts'

/** The look that popovers, menus and cards have in common. */
export const floatingSurface = styles.surface

/** A surface that floats at the `PopperAnchor` of the `Popper` around it. It closes by being taken out. */
export function AnchoredLayerContent({
  className,
  align = 'start',
  sideOffset = 4,
  collisionPadding = layerCollisionPadding,
  ...props
}: PopperContentProps) {
  const container = useLayerContainer()
  return createPortal(
    <FieldControlContext value={null}>
      <PopperContent
        data-slot="anchored-layer-content"
        data-state="open"
        align={align}
        sideOffset={sideOffset}
        collisionPadding={collisionPadding}
        {...props}
        className={mergeClassNames(floatingSurface, styles.anchored, className)}
      />
    </FieldControlContext>,
    container,
  )
}

/** Stands in an `AnchoredLayerContent` and points at its anchor. */
export function AnchoredLayerArrow({ className }: { className?: string }) {
  return (
    <PopperArrow asChild>
      <svg
        aria-hidden
        data-slot="anchored-layer-arrow"
        width={16}
        height={8}
        viewBox="0 0 16 8"
        preserveAspectRatio="none"
        className={mergeClassNames(styles.arrow, className)}
      >
        <path d="M0 0 L8 7.25 L16 0" />
      </svg>
    </PopperArrow>
  )
}
