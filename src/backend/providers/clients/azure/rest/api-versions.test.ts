/*
 * Checks the negotiation of versions and the parsing of discovery answers against one entry, which
 * offers 2.0 to 5.1, has released 5.0 and has preview revision 2. Most bad answers are that entry
 * with one field changed.
 */
import { expect, test } from 'vitest'
import { negotiateApiVersion, parseApiVersion, parseResourceLocations } from './api-versions.ts'

const id = '9946fd70-0d40-406e-b686-b4744cbbcc37'
const entry = {
  id,
  routeTemplate: '{Project}/_apis/git',
  minVersion: '2.0',
  maxVersion: '5.1',
  releasedVersion: '5.0',
  resourceVersion: 2,
}
const location = parseResourceLocations({ value: [entry] }).get(id)!

// For '10.0-preview.1' the major numbers 10 and 5 are compared as numbers, so the request is
// lowered to 5.1, and the smaller revision of 1 and 2 gives '5.1-preview.1'.
test.each([
  ['6.0', '5.1-preview.2'],
  ['10.0-preview.1', '5.1-preview.1'],
  ['5.1-preview.3', '5.1-preview.2'],
  ['5.0-preview.1', '5.0-preview.1'],
  ['5.0', '5.0'],
])('%s is asked of a server that stops at a preview of 5.1 as %s', (requested, expected) => {
  expect(negotiateApiVersion(parseApiVersion(requested)!, location)).toBe(expected)
})

test('a version below the minimum is refused, and a route names its project in any case', () => {
  expect(() => negotiateApiVersion(parseApiVersion('1.0')!, location)).toThrow('below the resource minimum')
  expect(location.projectScoped).toBe(true)
})

// The last case holds the same id in capitals, which counts as a duplicate because ids are
// compared in lower case.
test.each([
  [undefined, 'Invalid Azure DevOps REST discovery response.'],
  [[{ ...entry, resourceVersion: -1 }], 'Invalid Azure DevOps REST resource location.'],
  [[{ ...entry, releasedVersion: '6.0' }], 'Invalid Azure DevOps REST resource location.'],
  [[null], 'Invalid Azure DevOps REST resource location.'],
  [[entry, { ...entry, id: id.toUpperCase() }], 'Duplicate Azure DevOps REST resource location.'],
])('a bad discovery answer is refused', (value, message) => {
  expect(() => parseResourceLocations({ value })).toThrow(message)
})
