import type { ReactNode } from 'react'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { searchSkipAttribute } from '#ui/session/transcript/search/walk-text.ts'

const besideTheWords = { [searchSkipAttribute]: '' }

/** Shows a name instead of an address. Searches and quotes still use the address, as agents do. */
export const AddressName = ({ address, children }: { address: string; children: ReactNode }) => (
  <>
    <span {...besideTheWords}>{children}</span>
    <VisuallyHidden aria-hidden style={{ userSelect: 'none' }}>
      {address}
    </VisuallyHidden>
  </>
)
