/*
 * Any content is put into a pane where it can be moved and zoomed with the pointer or with three
 * buttons. The library does the transforming; what is added here is a lower limit that depends on
 * the content. `MinScaleTracker` draws nothing: it measures pane and content, and hands the limit
 * up to the state that feeds `TransformWrapper`. It and the buttons have to be inside that
 * wrapper, whose context their hooks read.
 */
import { Maximize, ZoomIn, ZoomOut } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { TransformComponent, TransformWrapper, useControls, useTransformInit } from 'react-zoom-pan-pinch'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './pan-zoom-viewer.module.css'

/**
 * Bounds both zooming in and the fit from which the smallest scale is taken.
 */
const maxFitScale = 8

/** Content that is too large for its pane: it fits at first, and can be moved, enlarged, and shrunk to half of that. */
export function PanZoomViewer({ children }: { children: ReactNode }) {
  // Stands in until the first measurement, low enough not to hold back the first fit of large
  // content.
  const [minScale, setMinScale] = useState(0.001)
  return (
    <div data-slot="pan-zoom-viewer" className={styles.viewer}>
      <TransformWrapper limitToBounds={false} disablePadding fitOnInit minScale={minScale} maxScale={maxFitScale}>
        <TransformComponent wrapperClass={styles.surface!}>{children}</TransformComponent>
        <MinScaleTracker onMinScale={setMinScale} />
        <ZoomControls />
      </TransformWrapper>
    </div>
  )
}

function MinScaleTracker({ onMinScale }: { onMinScale: (scale: number) => void }) {
  useTransformInit(({ instance: { wrapperComponent: wrapper, contentComponent: content } }) => {
    if (!wrapper || !content) return
    const measure = () => {
      // Without a usable scale the last limit stays in force.
      const scale = minScaleOf(wrapper, content)
      if (scale) onMinScale(scale)
    }
    measure()
    // Either box can change later, as when the pane is resized or the content gets its size late.
    // Zooming is a transform and changes neither box, so it sets off no new measurement.
    const observer = new ResizeObserver(measure)
    observer.observe(wrapper)
    observer.observe(content)
    return () => observer.disconnect()
  })
  return null
}

/** Half of the scale at which the content fits. Nothing while either of them is hidden. */
export function minScaleOf(wrapper: HTMLElement, content: HTMLElement): number | undefined {
  // Layout sizes leave out the transform, so the result is the same at any zoom. A wrapper 400
  // wide around content 800 wide gives 0.5; if the height allows at least as much, the answer is
  // 0.25.
  const width = wrapper.clientWidth / content.offsetWidth
  const height = wrapper.clientHeight / content.offsetHeight
  const fit = Math.min(width, height, maxFitScale)
  return Number.isFinite(fit) && fit > 0 ? fit / 2 : undefined
}

function ZoomControls() {
  const t = useTranslation()
  const { zoomIn, zoomOut, fitToView } = useControls()
  return (
    <div className={styles.controls}>
      <IconButton label={t('imageViewer.zoomOut')} onClick={() => void zoomOut()}>
        <ZoomOut aria-hidden />
      </IconButton>
      <IconButton label={t('imageViewer.resetZoom')} onClick={() => void fitToView()}>
        <Maximize aria-hidden />
      </IconButton>
      <IconButton label={t('imageViewer.zoomIn')} onClick={() => void zoomIn()}>
        <ZoomIn aria-hidden />
      </IconButton>
    </div>
  )
}
