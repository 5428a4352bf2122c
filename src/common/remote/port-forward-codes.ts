/** The codes by which pages choose their words for a port that could not be forwarded. */
export const portForwardCodes = {
  invalidPort: 'port_forward_invalid',
  capReached: 'port_forward_limit',
  noFreePort: 'port_forward_no_free_port',
  unavailable: 'port_forward_unavailable',
} as const
