import { parseJson } from '#common/json/read.ts'

const storageKey = 'signing.tab-ids'

/** The caller ids that a tab's page has had. A page that is loaded anew gets another one. */
export interface TabIds {
  add: (id: string) => void
  has: (id: string) => boolean
}

export function createTabIds(): TabIds {
  const stored = parseJson(sessionStorage.getItem(storageKey) ?? '')
  const ids = new Set<unknown>(Array.isArray(stored) ? stored : [])
  // They are stored only while the page is away: a copy of the tab has the same storage, and is another page.
  const forget = () => sessionStorage.removeItem(storageKey)
  forget()
  addEventListener('pagehide', () => sessionStorage.setItem(storageKey, JSON.stringify([...ids])))
  addEventListener('pageshow', forget)
  return { add: (id) => void ids.add(id), has: (id) => ids.has(id) }
}
