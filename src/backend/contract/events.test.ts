/*
 * Guards the rules of the event table that its types leave open, and the run-time check of event
 * names.
 */
import { expect, test } from 'vitest'
import { EventCatalog, isEventName, type EventSpec } from './events.ts'

// Failing entries are collected first, so a failure lists all of them by name.
test('only state that can be read again may be lost, and then it says how', () => {
  const specs: Record<string, EventSpec> = EventCatalog
  const wrong = Object.entries(specs).filter(([, spec]) => {
    // Other classes must not even have the member; `droppable: false` fails too.
    if (spec.class !== 'state') return 'droppable' in spec
    if (!spec.droppable) return false
    const families = spec.droppable.recovery.map(({ queryKey }) => queryKey)
    // Rejects empty recoveries and repeated families: `tasks` under both `whole` and `active`
    // gives two steps but one distinct name.
    return families.length === 0 || new Set(families).size < families.length
  })
  expect(wrong).toEqual([])
  // `toString` is inherited by every plain object, so it proves that inherited names are refused.
  expect(['catalog-changed', 'toString', 'repos-changed'].filter(isEventName)).toEqual(['repos-changed'])
})
