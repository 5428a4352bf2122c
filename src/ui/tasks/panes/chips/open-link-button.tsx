/*
 * Draws an icon button that opens an address outside the page. Without `isTabStop` it leaves the
 * Tab order but can still be clicked.
 */
import { ExternalLink } from 'lucide-react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'

interface OpenLinkButtonProps {
  label: string
  url: string
  isTabStop: boolean
}

export const OpenLinkButton = ({ label, url, isTabStop }: OpenLinkButtonProps) => (
  <IconButton size="xs" label={label} tabIndex={isTabStop ? 0 : -1} onClick={() => openExternalAddress(url)}>
    <ExternalLink aria-hidden />
  </IconButton>
)
