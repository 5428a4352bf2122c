import type { ReactNode } from 'react'

/** Whatever moves on the ring: an ellipse around the planet, tilted. */
export const OrbitFrame = ({ children }: { children: ReactNode }) => (
  <g className="orv-orbit">
    <g className="orv-wobble">
      <g className="orv-ring-shiver">
        <g className="orv-squash">{children}</g>
      </g>
    </g>
  </g>
)
