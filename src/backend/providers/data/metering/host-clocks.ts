import { readClockLead } from '#backend/providers/clients/core/host-clock.ts'

/** Knows how far the clocks of git hosts and trackers are ahead of ours, by their last answers. */
export interface HostClocks {
  observe(this: void, address: string, headers: Headers): void
  /**
   * Converts a time of ours to the host's clock. The host is that of an item's or an API's address; both times are in
   * ISO 8601.
   */
  toHostTime(address: string, at: string): string
}

export function createHostClocks(now: () => number = Date.now): HostClocks {
  const aheadMs = new Map<string, number>()

  return {
    observe(address, headers) {
      const ahead = readClockLead(headers.get('date'), now())
      const host = URL.parse(address)?.host
      if (host && ahead !== undefined) aheadMs.set(host, ahead)
    },
    toHostTime(address, at) {
      const host = URL.parse(address)?.host ?? ''
      const ahead = aheadMs.get(host) ?? aheadMs.get(`api.${host}`) ?? 0
      return new Date(Date.parse(at) + ahead).toISOString()
    },
  }
}
