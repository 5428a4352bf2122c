import { ExternalLink } from 'lucide-react'
import type { ReactNode } from 'react'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { Button } from './button.tsx'

/** Opens a page outside of Orvane, in the person's browser. */
export const ExternalLinkButton = ({ address, children }: { address: string; children: ReactNode }) => (
  <Button variant="plain" size="sm" onClick={() => openExternalAddress(address)}>
    {children}
    <ExternalLink aria-hidden />
  </Button>
)
