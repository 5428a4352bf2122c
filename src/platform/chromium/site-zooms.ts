import type { ChromiumPage } from './chromium-page.ts'

/**
 * The browser keeps a zoom of its own for every site, which people change with the keyboard and the wheel. It adds to
 * the one that we give a page, and changes for all pages of the site at once.
 */
export class SiteZooms {
  readonly #factors = new Map<string, number>()

  of(url: string): number {
    return this.#factors.get(siteOf(url)) ?? 1
  }

  /** Takes what one page noticed to all pages of its site. */
  note(url: string, factor: number, pages: Iterable<ChromiumPage>): void {
    const site = siteOf(url)
    const known = this.#factors.get(site)
    if (known === factor) return
    this.#factors.set(site, factor)
    const concerned = [...pages].filter((page) => siteOf(page.url) === site)
    // The first report tells what the browser remembered from an earlier run; only later ones are the person's wish.
    if (known === undefined) {
      for (const page of concerned) page.applyZoom()
      return
    }
    for (const page of concerned) page.followSiteZoom(factor / known)
    // Whoever hears of it may set every page's zoom, so all must know the new one first.
    for (const page of concerned) page.reportZoom()
  }
}

const siteOf = (url: string) => URL.parse(url)?.hostname ?? ''
