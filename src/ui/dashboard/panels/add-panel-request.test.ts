/*
 * Drives an add request by hand: the test decides when creation answers, what is listed and where
 * the person is. Each callback writes to `told`, so one array shows both what happened and in
 * which order.
 */
import { expect, test } from 'vitest'
import { createAddPanelRequest } from './add-panel-request.ts'

function open() {
  const told: string[] = []
  const listed = new Set<string>()
  let answer = Promise.withResolvers<{ id: string }>()
  const place = { at: 'here' }
  const adding = createAddPanelRequest({
    position: () => place.at,
    canSelect: () => true,
    isListed: (id) => listed.has(id),
    select: (id) => void told.push(`select ${id}`),
    create() {
      told.push('create')
      // A new promise for each attempt, so `create` and `fail` answer the latest one and must
      // follow a request.
      answer = Promise.withResolvers()
      return answer.promise
    },
    onCreated: ({ id }) => void told.push(`created ${id}`),
    onFailed: ({ message }) => void told.push(message),
  })
  return {
    told,
    adding,
    place,
    create: async (id: string) => {
      answer.resolve({ id })
      // The request waits on the same promise since earlier, so its continuation runs before the
      // test goes on.
      await answer.promise
      await Promise.resolve()
    },
    fail: async () => {
      answer.reject(new Error('full'))
      await answer.promise.catch(() => {})
      await Promise.resolve()
    },
    list: (id: string) => {
      listed.add(id)
      return adding.settle()
    },
  }
}

test('what was created is selected once it is listed, and two requests create one', async () => {
  const { adding, told, create, list } = open()
  adding.request()
  adding.request()
  await create('a')
  expect(adding.settle()).toBe(false)
  expect(list('a')).toBe(true)
  expect(told).toEqual(['create', 'created a', 'select a'])
})

test('nobody is called back from elsewhere, and a failure allows another try', async () => {
  const { adding, told, place, create, fail, list } = open()
  adding.request()
  await fail()
  adding.request()
  place.at = 'there'
  await create('a')
  // Nothing is selected, but being listed ends the wait, and the next request can create again.
  expect(list('a')).toBe(false)
  adding.request()
  // Cancelling doesn't stop the creation: `created b` is still told.
  adding.cancel()
  await create('b')
  expect(list('b')).toBe(false)
  expect(told).toEqual(['create', 'full', 'create', 'created a', 'create', 'created b'])
})
