import type { BrowserContext } from 'playwright-core'

const databaseReady = `new Promise((resolve, reject) => {
  const request = indexedDB.open('orvane-drafts')
  request.onerror = () => reject(request.error)
  request.onsuccess = () => {
    globalThis.database = request.result
    resolve()
  }
})`

/** Opens an empty page of the server's, which gets in the way of where the context's other pages store their drafts. */
export async function openDraftStorage(context: BrowserContext, origin: string) {
  const page = await context.newPage()
  await page.route(`${origin}/empty`, (route) => route.fulfill({ contentType: 'text/html', body: '' }))
  await page.goto(`${origin}/empty`)
  await page.evaluate(databaseReady)
  return {
    readTexts: (): Promise<string[]> =>
      page.evaluate(`new Promise((resolve) => {
        const request = database.transaction('texts').objectStore('texts').getAll()
        request.onsuccess = () => resolve(request.result.map(({ text }) => text))
      })`),
    /** Lets the browser store nothing from now on, as when its disk is busy. Resolves once that is so. */
    hold: (): Promise<void> =>
      page.evaluate(`new Promise((resolve) => {
        globalThis.isHeld = true
        const store = database.transaction(database.objectStoreNames, 'readwrite').objectStore('texts')
        const stay = () => {
          resolve()
          if (isHeld) store.count().onsuccess = stay
        }
        store.count().onsuccess = stay
      })`),
    release: (): Promise<void> => page.evaluate('void (isHeld = false)'),
  }
}
