import { useTranslation } from '../settings/locale.tsx'
import './boot.css'
import { SkyField } from './sky-field.tsx'
import { readStartingLine } from './starting-line.ts'

/** Fills the window while a page is loading. The entry document holds the same picture; a test compares them. */
export function BootFallback() {
  const t = useTranslation()
  const line = readStartingLine()
  return (
    <div className="boot sky-live" role="status" aria-live="polite" data-slot="boot-fallback">
      <SkyField />
      <BootPlanet />
      <p className="boot-line" lang={line?.locale}>
        {line?.text ?? t('auth.gate.loading')}
      </p>
    </div>
  )
}

const star = 'M0-10C1.2-3.2 3.2-1.2 10 0 3.2 1.2 1.2 3.2 0 10-1.2 3.2-3.2 1.2-10 0-3.2-1.2-1.2-3.2 0-10Z'

/** Orv, while there is nothing yet to draw the whole of it with. */
const BootPlanet = () => (
  <svg className="boot-planet" viewBox="-50 -50 100 100" aria-hidden="true">
    <g transform="rotate(-24)">
      <path className="boot-planet-ring" d="M-42 0A42 11.5 0 0 1 42 0" />
    </g>
    <circle className="boot-planet-body" r="24" />
    <g transform="rotate(-24)">
      <path className="boot-planet-ring" d="M-42 0A42 11.5 0 0 0 42 0" />
    </g>
    <path className="boot-planet-eye" d={star} />
  </svg>
)
