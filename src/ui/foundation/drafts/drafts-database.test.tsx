/*
 * Checks that a table goes on working after another connection has raised the database's version.
 */
import { expect, onTestFinished, test } from 'vitest'
import { createDraftsTable } from './drafts-database.ts'

const answerOf = <Answer,>(request: IDBOpenDBRequest) =>
  new Promise<Answer>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result as Answer)
    request.onerror = () => reject(request.error!)
  })

test('a page that stays open while Orvane is updated still reads and keeps drafts', async () => {
  const texts = createDraftsTable<string>('texts')
  await texts.put('before', 'Fix the login')

  // The higher version makes the table's connection close itself, without which this would stay
  // blocked. The next `put` opens anew, meets a VersionError, and opens whatever version is there.
  const newerPage = await answerOf<IDBDatabase>(indexedDB.open('orvane-drafts', 1000))
  newerPage.onversionchange = () => newerPage.close()
  onTestFinished(() => answerOf(indexedDB.deleteDatabase('orvane-drafts')))

  await texts.put('after', 'And the logout')
  expect([await texts.get('before'), await texts.get('after')]).toEqual(['Fix the login', 'And the logout'])
})
