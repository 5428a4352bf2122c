import { expect, onTestFinished, test } from 'vitest'
import { isCodedError, isConflict } from '#common/server/coded-error.ts'
import { argumentNames, handleRequest, requestMethods } from '#contract/requests/calls.ts'
import { openTestBackend } from '../testing/test-backend.ts'

const unknownId = 'nothing-of-that-name'
/** Valid arguments that name things which don't exist. */
const unknownThings = ['adapterId', 'taskId', 'repoId', 'worktreeId', 'sessionId', 'providerId'].map((name) => ({
  [name]: unknownId,
}))
const wrongShapes: unknown[] = [
  undefined,
  null,
  unknownId,
  '',
  7,
  true,
  {},
  [],
  [null],
  [unknownId],
  { toString: 1, id: {} },
]
const wrongValues = [...wrongShapes, ...unknownThings, Object.assign({}, ...unknownThings) as object]

/**
 * Calls with wrong values: each value in all places at once, and in each single place between ids that name nothing.
 */
function listWrongCalls(count: number): unknown[][] {
  const places = Array.from({ length: count }, (_, place) => place)
  return wrongValues.flatMap((value) => [
    places.map(() => value),
    ...places.map((spoiled) => places.map((place) => (place === spoiled ? value : unknownId))),
  ])
}

/** Covers all requests that are answered, also those that are added later. */
test('every request answers arguments of the wrong shape with a refusal, never with a failure of its own', async () => {
  const { root, folder } = openTestBackend()
  // Should a handler take an unknown id for a relative path, it is not one of this checkout.
  const checkout = process.cwd()
  process.chdir(folder)
  onTestFinished(() => process.chdir(checkout))
  const failures = new Map<string, string>()
  for (const method of requestMethods) {
    for (const args of listWrongCalls(argumentNames(method.entry).length || 2)) {
      await handleRequest(root.handlers, method, args).catch((err: unknown) => {
        if (isCodedError(err) || isConflict(err) || failures.has(method.name)) return
        failures.set(method.name, `${JSON.stringify(args)}: ${String(err)}`)
      })
    }
  }
  expect(Object.fromEntries(failures)).toEqual({})
}, 300_000)
