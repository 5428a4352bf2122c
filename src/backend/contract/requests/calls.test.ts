/*
 * Guards the request contract in two ways: one test walks the list of methods at run time and
 * checks their routes, the other pins the types derived from the contract and the signatures. The
 * type expectations do nothing when the test runs; a mismatch shows up only when the file is
 * type-checked.
 */
import { expect, expectTypeOf, test } from 'vitest'
import type { RequestClient, RequestHandlers, RequestName } from './calls.ts'
import { requestMethods } from './calls.ts'
import type { RequestSignatures } from './signatures.ts'

test('no two methods share a verb and a path, and every path is lower case under its group', () => {
  // A plain method leaves both flags empty, so the three methods on `/api/tasks` give `true/
  // /api/tasks`, `/true /api/tasks` and `/ /api/tasks`, which differ. `reads` is not part of the
  // key, so a `reads` method and a plain one on the same path count as a clash.
  const routes = requestMethods.map(({ entry }) => `${entry.get ?? ''}/${entry.delete ?? ''} ${entry.path}`)
  // A set keeps one copy of a repeated route, so any clash makes it smaller than the list.
  expect(new Set(routes).size).toBe(routes.length)
  for (const { group, entry } of requestMethods) {
    // These five groups may use their own name or `api` as the first segment; methods of other
    // groups, `app` among them, must start with `/api`.
    const prefix = ['agent', 'git', 'sync', 'terminal', 'tunnel'].includes(group) ? `(${group}|api)` : 'api'
    // At least one segment must follow the prefix, made of lower-case words joined by single
    // hyphens. `/api/tasks/text-match` passes, while capitals, digits, underscores and a trailing
    // slash fail.
    expect(entry.path).toMatch(new RegExp(`^/${prefix}(/[a-z]+(-[a-z]+)*)+$`))
  }
})

test('the compiler knows every method and its arguments', () => {
  // Catches a signature whose name matches no method, for instance after a rename. The reverse is
  // allowed: a method without a signature takes its argument types from its entry and answers
  // `unknown`.
  expectTypeOf<Exclude<keyof RequestSignatures, RequestName>>().toBeNever()
  expectTypeOf<RequestClient['agent']['pasteReference']>().parameters.toEqualTypeOf<[string, string]>()
  expectTypeOf<RequestClient['agent']['setSessionMode']>().parameters.toEqualTypeOf<[string, string]>()
  // An empty tuple means the call takes no arguments, so passing one is a type error.
  expectTypeOf<RequestClient['app']['getSettings']>().parameters.toEqualTypeOf<[]>()
  // The client wraps each answer in a promise, so `resolves` is needed to reach the type of the
  // answer itself.
  expectTypeOf<RequestClient['tunnel']['getPushStatus']>().returns.resolves.toEqualTypeOf<{ subscribed: boolean }>()
  expectTypeOf<RequestHandlers['agent']>().toHaveProperty('getUsageSnapshot')
})
