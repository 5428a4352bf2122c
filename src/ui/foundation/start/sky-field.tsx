import './sky.css'

/** `high` lies above what a screen says; `flow` runs behind it. */
export type SkyOrbitMode = 'flow' | 'high' | 'none'

export interface SkyFieldProps {
  orbit?: SkyOrbitMode
  /** The second ring, in the lower corner. */
  outerOrbit?: boolean
}

const Ring = ({ className }: { className: string }) => (
  <ellipse cx="700" cy="220" rx="699" ry="219" className={className} />
)

/** A night sky, behind whatever fills a window. The page's entry document holds the same one, before any script runs. */
export const SkyField = ({ orbit = 'flow', outerOrbit = orbit !== 'high' }: SkyFieldProps) => (
  <div className="sky-field" aria-hidden="true">
    {orbit === 'flow' && <div className={`sky-orbit-glow sky-${orbit}`} />}
    <div className="sky-stars" />
    <div className="sky-stars-b" />
    {orbit !== 'none' && (
      <svg viewBox="0 0 1400 440" className={`sky-orbit sky-${orbit}`}>
        <Ring className="sky-orbit-ring" />
        <circle r="5" className="sky-orbit-point" />
      </svg>
    )}
    {outerOrbit && (
      <div className="sky-orbit-outer">
        <svg viewBox="0 0 1400 440" className="sky-orbit-outer-ring">
          <Ring className="sky-orbit-ring" />
          <circle r="4" className="sky-orbit-point sky-orbit-outer-point" />
        </svg>
      </div>
    )}
  </div>
)
